// Pages have these, and the simulated one lacks them.
const streams = process.getBuiltinModule('node:stream/web');
for (const name of ['ReadableStream', 'TransformStream', 'WritableStream'] as const) {
  Object.assign(globalThis, { [name]: streams[name] });
}
