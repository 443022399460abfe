// Runs the application's main process as `npm start` does, with a check of what its windows ask. The first argument is the
// main process's own file, as which it knows itself.
import { begin } from '../../src/main/beginning/index.ts';

process.argv.splice(1, 1);
// The application says itself what has failed there.
await begin().catch(() => {});
// Before any handler is registered.
await import('./checked-calls.ts');
await import('../../src/main/index.ts');
