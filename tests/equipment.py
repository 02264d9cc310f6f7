#!/usr/bin/python3
"""Scripts speak Modbus with equipment: over TCP, over a serial port, and as such equipment."""
import logging
import sys
import threading

from pymodbus.client import ModbusTcpClient
from pymodbus.datastore import ModbusSequentialDataBlock, ModbusServerContext, ModbusSlaveContext
from pymodbus.server import StartSerialServer, StartTcpServer
from pymodbus.transaction import ModbusRtuFramer

from support.telnet import start_console
from support.unit import SMALL_MACHINE, Unit

logging.disable()
TCP_PORT, OWN_PORT = 502, 1502

unit = Unit(sys.argv[1], SMALL_MACHINE.replace("[serial]", "[serial]\ncom3 = terminal"))
console = start_console(unit)


def equipment():
    """Each register holds its number at first."""
    def block():
        return ModbusSequentialDataBlock(0, list(range(-1, 99)))  # addresses on the line are one less
    return ModbusServerContext(ModbusSlaveContext(di=block(), co=block(), hr=block(), ir=block()))


def start(serve, context, **place):
    threading.Thread(target=serve, kwargs={"context": context, **place}, daemon=True).start()


def script(name, text):
    with open(unit.path(f"nvd0/{name}.c"), "w") as file:
        file.write(text)


tcp, serial = equipment(), equipment()
start(StartTcpServer, tcp, address=("127.0.0.1", TCP_PORT + unit.offset))
start(StartSerialServer, serial, port=unit.path("com3"), baudrate=9600, framer=ModbusRtuFramer)
script("ask", f"""#include "stdio.h"
void ask(void *m) {{
    short words[3];
    char bits[10];
    int i, sum = 0;
    if (modbus_connect(m) != 0) printf("no connection ");
    read_input_registers(m, 1, 40, 3, words);
    printf("%d %d %d, ", words[0], words[1], words[2]);
    for (i = 0; i < 3; i++) words[i] = 1000 + i;
    preset_multiple_registers(m, 1, 5, 3, words);
    preset_single_register(m, 1, 6, 7);
    force_single_coil(m, 1, 0, 1);
    read_coil_status(m, 1, 0, 10, bits);
    for (i = 0; i < 10; i++) sum += bits[i] << i;
    printf("%d, %d\\r\\n", sum, read_holding_registers(m, 1, 98, 5, words));
}}
int main(void) {{
    ask(modbus_init_tcp("127.0.0.1", {TCP_PORT + unit.offset}));
    ask(modbus_init_rtu("/tool/com3", 9600, "none", 8, 1));
    return 0;
}}
""")
# The equipment may need a moment, too.
unit.expect_soon(lambda: console.run("qnc /nvd0/ask.c").count("40 41 42, 1023, -1") == 2, "both don't answer")
for each in tcp, serial:
    unit.expect(each[1].getValues(3, 5, 3) == [1000, 7, 1002], "the registers were written otherwise")

script("be_asked", f"""#include "unit.h"
int main(void) {{
    struct modbus_mapping *map = modbus_mapping_new(8, 0, 4, 0);
    char request[260];
    int size;
    void *m = modbus_init_tcp("", {OWN_PORT});
    map->tab_holding_registers[2] = 42;
    if (modbus_init_listen_tcp(m) != 0) return 1;
    while ((size = modbus_listen(m, request)) >= 0)
        if (size > 0) modbus_manage_query(m, request, size, map);
    return 0;
}}
""")
console.run("qncexec /nvd0/be_asked.c")
client = ModbusTcpClient("127.0.0.1", port=OWN_PORT + unit.offset)
unit.expect_soon(client.connect, "nobody listens")
client.write_register(1, 41, slave=1)
client.write_coils(0, [True, False, True], slave=1)
unit.expect(client.read_holding_registers(0, 4, slave=1).registers == [0, 41, 42, 0], "other registers")
unit.expect(client.read_coils(0, 8, slave=1).bits == [True, False, True] + 5 * [False], "other coils")
unit.expect(client.read_holding_registers(3, 2, slave=1).isError(), "a register that there isn't")
client.close()
unit.end()
