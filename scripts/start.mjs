// Builds what is out of date, then runs the application from source in this process.
import { pathToFileURL } from 'node:url';
import { program, programArguments } from './application.mjs';
import { buildOutputs } from './outputs.mjs';

await buildOutputs();
console.log('Starting Lumivane…');
process.argv = [process.execPath, program, ...programArguments()];
await import(pathToFileURL(program).href);
