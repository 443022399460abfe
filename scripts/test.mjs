// The whole check before a change lands: types, style, borders, dictionary, then every test.
import { buildOutputs } from './outputs.mjs';
import { root, step, tool } from './steps.mjs';

process.chdir(root);
const files = process.argv.slice(2);
if (files.length === 0) {
  console.log('Checking types, style and dictionary…');
  const { code } = await step(process.execPath, ['scripts/check.mjs'], { show: true });
  if (code !== 0) process.exit(code);
}
await buildOutputs();
console.log('Running the tests…');
const { code } = await step(tool('vitest'), ['run', ...files], { show: true });
process.exit(code);
