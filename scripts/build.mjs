// Builds what the application loads at run time, into dist; what is up to date stays as it is.
import { buildOutputs } from './outputs.mjs';

const force = process.argv.includes('--force');
await buildOutputs({ force });
