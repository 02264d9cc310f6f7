// Files of records: GET and PUT move one between the file and the device's record, whose parts
// FIELD gives to string variables.
#include "basic/devices/devices.h"
#include "basic/devices/words.h"
#include "basic/errors/errors.h"
#include "basic/lines/scan.h"
#include "basic/processes/interpreter.h"

#include <algorithm>

namespace {

// A number whose OPEN isn't over counts as open but has no stream yet, hence the third test.
bas_device &open_device(const bas_value &number, const char *statement) {
    if (number.is_text()) bas_error("in %s(): Integer was expected for device number", statement);
    bas_device *const device = bas_device_find(bas_integer(number));
    if (device == nullptr || !device->is_open() || device->stream == nullptr)
        bas_error("in %s(): Requested device number is not in use.", statement);
    return *device;
}

// One GET or PUT. It holds the stream and the record itself, so that a CLOSE by another process,
// while the lock is let go of, can't take them away.
struct transfer {
    bas_device &device;
    std::shared_ptr<std::FILE> stream;
    std::shared_ptr<bas_record> record;
    int number = 1;

    std::int64_t offset() const {
        // Records count from 1: number 3 of 20 bytes each begins at 40. It is multiplied in 64
        // bits, since record 40000 of 65536 bytes lies beyond what an int can hold.
        return (std::int64_t{number} - 1) * static_cast<std::int64_t>(record->bytes.size());
    }
};

// [#]device [, record]
transfer read_transfer(bas_statement_run &run, const char *statement) {
    skip_hash(run);
    bas_device &device = open_device(bas_exp(run.text, run.position), statement);
    if (device.record == nullptr) bas_error(BAS_DEVICE);
    // Without a number it is the one behind the last that was moved, or 1 after the OPEN.
    const int number = bas_comma(run) ? bas_integer_argument(run) : device.next_record;
    if (number < 1) bas_error(BAS_OUT_OF_RANGE);
    return {device, device.stream, device.record, number};
}

void seek(const transfer &wanted) {
    if (fseeko(wanted.stream.get(), wanted.offset(), SEEK_SET) == 0) return;
    bas_error("in bas_get(): fseek() failed, rec number <%d> offset <%ld>", wanted.number,
              static_cast<long>(wanted.offset()));
}

// Called only when the transfer has succeeded, so that after an error the same record is next
// again.
void moved(transfer &done) {
    done.device.next_record = done.number + 1;
    done.device.has_moved = true;
}

} // namespace

bas_flow bas_get(bas_statement_run &run) {
    transfer wanted = read_transfer(run, "bas_get");
    // Read into a buffer of its own, since others may use the record while the lock is let go of.
    // Where the file ends early the zeros stay: with 5 bytes left of a record of 20, the last 15
    // are zero.
    std::string bytes(wanted.record->bytes.size(), '\0');
    {
        const bas_pause pause;
        seek(wanted);
        // A short read alone is no error, as the file may just end there.
        if (std::fread(bytes.data(), 1, bytes.size(), wanted.stream.get()) < bytes.size() &&
            std::ferror(wanted.stream.get()) != 0) {
            // The flag would stay set, and a later GET at the end of the file would be taken for a
            // failure.
            std::clearerr(wanted.stream.get());
            bas_error(BAS_DEVICE);
        }
    }
    // Its variables point into it.
    std::ranges::copy(bytes, wanted.record->bytes.begin());
    moved(wanted);
    return bas_flow::next;
}

bas_flow bas_put(bas_statement_run &run) {
    transfer wanted = read_transfer(run, "bas_put");
    // Copied under the lock, so that an LSET during the writing can't leave half of its change in
    // the file.
    const std::string bytes = wanted.record->bytes;
    {
        const bas_pause pause;
        seek(wanted);
        // fwrite() may only fill the stream's buffer; the flush brings out an error of the drive
        // while this statement can still report it.
        if (std::fwrite(bytes.data(), 1, bytes.size(), wanted.stream.get()) < bytes.size() ||
            std::fflush(wanted.stream.get()) != 0) {
            std::clearerr(wanted.stream.get());
            bas_error(BAS_DEVICE);
        }
    }
    moved(wanted);
    return bas_flow::next;
}

// FIELD #1, 10 AS A$, 5 AS B$
bas_flow bas_field(bas_statement_run &run) {
    skip_hash(run);
    bas_device &device = open_device(bas_exp(run.text, run.position), "bas_field");
    // Devices without a record have room for fields of width 0 only.
    const std::size_t length = device.record != nullptr ? device.record->bytes.size() : 0;
    // Each FIELD begins at the front again, so that a second one can divide the same bytes in
    // another way. In the example above A$ has bytes 0 to 9 and B$ 10 to 14.
    std::size_t offset = 0;
    while (bas_comma(run)) {
        const bas_value width = value_before_word(run, {"AS"});
        if (width.is_text()) bas_error("in bas_field(): integer value for field size not found");
        if (bas_integer(width) < 0) bas_error(BAS_OUT_OF_RANGE);
        if (take_word(run) != "AS") bas_error("in bas_field(): AS statement not found");
        const bas_element part = var_scan_element(run.text, run.position);
        if (part.variable->type != '$') bas_error("in bas_field(): string variable name not found");
        const auto size = static_cast<std::size_t>(bas_integer(width));
        if (size > bas_longest_text) bas_error(BAS_OUT_OF_RANGE);
        if (offset + size > length) bas_error("in bas_field(): record length exceeded");
        // Takes effect at once: if a later part is refused, those before it stay fields.
        part.variable->fields[part.index] = {device.record, offset, size};
        offset += size;
    }
    return bas_flow::next;
}

namespace {

// The variable keeps its length, and what the value doesn't cover.
bas_flow put_into(bas_statement_run &run, bool at_its_end) {
    // Serves LSET and RSET, which differ only in the end at which the value is put.
    if (!bas_has_more(run)) bas_error("in dio_lrset(): failed to find variable");
    const bas_element variable = var_scan_element(run.text, run.position);
    if (variable.variable->type != '$')
        bas_error("in dio_lrset(): assignment must be to string variable");
    skip_blanks(run.text, run.position);
    if (bas_at(run.text, run.position) != '=')
        bas_error("in dio_lrset(): failed to find equal sign");
    ++run.position;
    const std::string value = bas_text(bas_exp(run.text, run.position));
    std::string text = variable.get().text;
    // In a text of 8 a value of 3 goes to places 0 to 2 for LSET and 5 to 7 for RSET. Of a longer
    // value both take the first 8 characters, and an empty text stays empty.
    const std::size_t count = std::min(value.size(), text.size());
    const std::size_t begin = at_its_end ? text.size() - count : 0;
    text.replace(begin, count, value, 0, count);
    // A field's bytes live in the record, from which PUT writes them, so the text goes there. It
    // has the length that it was read with, and so the record keeps its size and the other fields
    // their offsets.
    const auto &fields = variable.variable->fields;
    if (const auto field = fields.find(variable.index); field != fields.end())
        field->second.record->bytes.replace(field->second.offset, text.size(), text);
    else
        variable.set(bas_value::of_text(text));
    return bas_flow::next;
}

} // namespace

bas_flow bas_lset(bas_statement_run &run) {
    return put_into(run, false);
}
bas_flow bas_rset(bas_statement_run &run) {
    return put_into(run, true);
}
