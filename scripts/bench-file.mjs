// Measures one file of benchmarks in a process of its own: what the others leave in memory would slow it down.
import { pathToFileURL } from 'node:url';

const tell = (message) => new Promise((sent) => process.send(message, sent));

try {
  const { default: measure } = await import(pathToFileURL(process.argv[2]).href);
  for await (const row of measure()) await tell({ row });
} catch (error) {
  // Printed whole, an error of the sync shows the state of each file.
  await tell(error.name === 'Skipped' ? { skipped: error.message } : { error: error.stack ?? String(error) });
}
process.exit();
