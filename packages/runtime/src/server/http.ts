// Imported by its name, this module loads a whole web client along, which holds up the start by 25 ms.
export const http = process.getBuiltinModule('node:http');
