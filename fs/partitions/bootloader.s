# The loader in a disk's block 0, for PCs that start from it: finds the active partition, loads its
# first block and jumps there. Runs at 0x600 after it has moved itself out of the way.
#   as --32 bootloader.s -o b.o && ld -m elf_i386 -Ttext 0x600 --oformat binary b.o -o b.bin
    .code16
    .globl _start
_start:
    cli
    xor %ax, %ax
    mov %ax, %ss
    mov $0x7C00, %sp
    mov %ax, %ds
    mov %ax, %es
    sti
    cld
    mov $0x7C00, %si
    mov $0x0600, %di
    mov $256, %cx
    rep movsw
    ljmp $0, $moved
moved:
    mov $0x07BE, %si            # the partition table
    mov $4, %cl
next:
    cmpb $0x80, (%si)
    je active
    add $16, %si
    loop next
    mov $no_partition, %si
    jmp print
active:
    push %si
    mov 8(%si), %eax            # its first block
    mov %eax, packet + 8
    mov $0x42, %ah              # extended read, drive still in dl
    mov $packet, %si
    int $0x13
    pop %bp
    mov $read_failed, %si
    jc print
    cmpw $0xAA55, 0x7DFE
    mov $no_system, %si
    jne print
    mov %bp, %si                # what the partition's own loader expects
    ljmp $0, $0x7C00
print:
    lodsb
    test %al, %al
halt:
    jz halt
    mov $0x0E, %ah
    mov $7, %bx
    int $0x10
    jmp print
packet:
    .byte 16, 0
    .word 1, 0x7C00, 0
    .long 0, 0
no_partition: .asciz "Invalid partition table"
read_failed:  .asciz "Error loading operating system"
no_system:    .asciz "Missing operating system"
