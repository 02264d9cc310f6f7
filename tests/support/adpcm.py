"""Sound as the unit sends it: samples of ADPCM blocks, and what tone they are."""
import struct

STEPS = [7, 8, 9, 10, 11, 12, 13, 14, 16, 17, 19, 21, 23, 25, 28, 31, 34, 37, 41, 45, 50, 55, 60, 66, 73, 80,
         88, 97, 107, 118, 130, 143, 157, 173, 190, 209, 230, 253, 279, 307, 337, 371, 408, 449, 494, 544, 598,
         658, 724, 796, 876, 963, 1060, 1166, 1282, 1411, 1552, 1707, 1878, 2066, 2272, 2499, 2749, 3024, 3327,
         3660, 4026, 4428, 4871, 5358, 5894, 6484, 7132, 7845, 8630, 9493, 10442, 11487, 12635, 13899, 15289,
         16818, 18500, 20350, 22385, 24623, 27086, 29794, 32767]


def decode(block):
    """The samples of a block, which begins with the state before it."""
    value, index = struct.unpack_from(">hB", block)
    samples = []
    for code in (part for byte in block[4:] for part in (byte >> 4, byte & 15)):
        step = STEPS[index]
        change = (step >> 3) + sum(step >> 2 - bit for bit in range(3) if code >> bit & 1)
        value = max(-32768, min(32767, value - change if code & 8 else value + change))
        index = max(0, min(88, index + (-1 if code & 7 < 4 else 2 * (code & 7) - 6)))
        samples.append(value)
    return samples


def pitch(samples, rate=8000):
    """The tone in hertz; 0 for silence, or where there are gaps and clicks."""
    if len(samples) < rate // 4 or max(samples) < 300:
        return 0
    rises = [i for i in range(1, len(samples)) if samples[i - 1] < 0 <= samples[i]]
    if len(rises) < 3:
        return 0
    waves = [after - before for before, after in zip(rises, rises[1:])]
    return (len(rises) - 1) * rate / (rises[-1] - rises[0]) if max(waves) - min(waves) <= 3 else 0
