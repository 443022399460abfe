// What must stay fast, each beside its plain baseline in the same run, as a ratio.
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { buildOutputs } from './outputs.mjs';
import { root } from './steps.mjs';

const wanted = process.argv.slice(2);
const folder = join(root, 'bench');
const files = readdirSync(folder).filter(
  (file) => file.endsWith('.bench.ts') && (wanted.length === 0 || wanted.some((word) => file.includes(word))),
);

if (files.length === 0) {
  console.error(`There is no benchmark named ${wanted.join(' or ')}.`);
  process.exit(1);
}

const number = (value) => (value >= 100 ? value.toFixed(0) : value >= 1 ? value.toFixed(1) : value.toPrecision(2));

await buildOutputs();
const missed = [];
const broken = [];

/** The rows up to where a program is missing, or up to an error, which leaves the other files to be measured. */
async function* untilItEnds(file, rows) {
  try {
    yield* rows;
  } catch (error) {
    if (error.name === 'Skipped') return console.log(`  skipped: ${error.message}`);
    console.error(error);
    broken.push(file);
  }
}

for (const file of files.sort()) {
  console.log(`\n${file.replace('.bench.ts', '')}`);
  const { default: measure } = await import(pathToFileURL(join(folder, file)).href);
  // Each file yields rows { name, value, baseline?, unit, aim? }: aim is the ratio, without a baseline the value itself.
  for await (const { name, value, baseline, unit, aim } of untilItEnds(file, measure())) {
    const ratio = baseline === undefined ? undefined : value / baseline;
    const measured = ratio ?? value;
    const against = ratio === undefined ? '' : `  against ${number(baseline)} ${unit} plain: ${ratio.toFixed(2)} times`;
    const verdict = aim === undefined ? '' : `  (aim ${aim}: ${measured <= aim ? 'met' : 'MISSED'})`;
    if (aim !== undefined && !(measured <= aim)) missed.push(name);
    console.log(`  ${name}: ${number(value)} ${unit}${against}${verdict}`);
  }
}
if (missed.length > 0) console.log(`\nMissed: ${missed.join('; ')}`);
if (broken.length > 0) console.log(`\nEnded with an error: ${broken.join(', ')}`);
process.exit(missed.length + broken.length > 0 ? 1 : 0);
