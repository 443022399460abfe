// Builds what the application loads at run time, or only what is named, into dist; what is up to date stays as it is.
import { writeLists } from './lists.mjs';
import { buildOutputs } from './outputs.mjs';

const force = process.argv.includes('--force');
const names = process.argv.slice(2).filter((argument) => argument !== '--force');
writeLists();
await buildOutputs({ force, ...(names.length > 0 && { names }) });
