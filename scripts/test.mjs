// The whole check before a change lands: types, style, borders, dictionary, then every test.
import { root, step, tool } from './steps.mjs';

process.chdir(root);
const files = process.argv.slice(2);
if (files.length === 0) {
  console.log('Checking types, style and dictionary…');
  const { code } = await step(process.execPath, ['scripts/check.mjs'], { show: true });
  if (code !== 0) process.exit(code);
}
// In a process of its own: the bundler sets NODE_ENV, which the tests must not inherit.
const built = await step(process.execPath, ['scripts/build.mjs'], { show: true });
if (built.code !== 0) process.exit(built.code);
console.log('Running the tests…');
const { code } = await step(tool('vitest'), ['run', ...files], { show: true });
process.exit(code);
