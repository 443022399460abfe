// What must stay fast, each beside its plain baseline in the same run, as a ratio. Of the folder's other programs one runs
// by its file: npm run bench -- sung-song.ts FOLDER
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { buildOutputs } from './outputs.mjs';
import { root, step } from './steps.mjs';

const wanted = process.argv.slice(2);
const folder = join(root, 'bench');
if (wanted[0]?.endsWith('.ts')) {
  await buildOutputs();
  const { code } = await step(process.execPath, [join(folder, wanted[0]), ...wanted.slice(1)], { show: true });
  process.exit(code);
}
const files = readdirSync(folder).filter(
  (file) => file.endsWith('.bench.ts') && (wanted.length === 0 || wanted.some((word) => file.includes(word))),
);

if (files.length === 0) {
  console.error(`There is no benchmark named ${wanted.join(' or ')}.`);
  process.exit(1);
}

const number = (value) => (value >= 100 ? value.toFixed(0) : value >= 1 ? value.toFixed(1) : value.toPrecision(2));

/** So often is a file measured of which a row missed its aim, and so often if the middle one misses it still. */
const [RUNS, MOST_RUNS] = [3, 5];

await buildOutputs();
const broken = new Set();

// A row is { name, value, baseline?, unit, aim? }: aim is the ratio, without a baseline the value itself.
const measured = ({ value, baseline }) => (baseline === undefined ? value : value / baseline);
const hasMissed = (row) => row.aim !== undefined && !(measured(row) <= row.aim);

function describe(row) {
  const { name, value, baseline, unit, aim } = row;
  const against =
    baseline === undefined ? '' : `  against ${number(baseline)} ${unit} plain: ${measured(row).toFixed(2)} times`;
  const verdict = aim === undefined ? '' : `  (aim ${aim}: ${hasMissed(row) ? 'MISSED' : 'met'})`;
  return `  ${name}: ${number(value)} ${unit}${against}${verdict}`;
}

const runsOf = new Map(files.sort().map((file) => [file, []]));

async function run(file) {
  console.log(`\n${file.replace('.bench.ts', '')}`);
  const rows = [];
  runsOf.get(file).push(rows);
  const measuring = fork(join(root, 'scripts', 'bench-file.mjs'), [join(folder, file)], { serialization: 'advanced' });
  measuring.on('message', ({ row, skipped, error }) => {
    if (row && !Number.isFinite(measured(row))) {
      console.error(`  ${row.name}: nothing was measured`);
      broken.add(file);
    } else if (row) {
      rows.push(row);
      console.log(describe(row));
    } else if (skipped) console.log(`  skipped: ${skipped}`);
    else {
      console.error(error);
      broken.add(file);
    }
  });
  const [[code]] = await Promise.all([once(measuring, 'exit'), once(measuring, 'disconnect')]);
  if (code !== 0) broken.add(file);
}

for (const file of files) await run(file);

/** For each row of a file the run in the middle. */
const middles = (file) => {
  const runs = runsOf.get(file);
  return runs[0].map((_, at) => {
    const inOrder = runs.flatMap((rows) => rows[at] ?? []).sort((one, other) => measured(one) - measured(other));
    return { runs: inOrder, middle: inOrder[inOrder.length >> 1] };
  });
};

// A slow minute of the machine decides nothing: of more runs, some minutes apart, the middle one counts.
const hasToRunAgain = (file) => {
  const { length } = runsOf.get(file);
  if (broken.has(file) || length === MOST_RUNS) return false;
  return (length > 1 && length < RUNS) || middles(file).some(({ middle }) => hasMissed(middle));
};
for (let again = files.filter(hasToRunAgain); again.length > 0; again = again.filter(hasToRunAgain)) {
  console.log('\nOnce more, where a row has missed its aim:');
  for (const file of again) await run(file);
}

const missed = [];
for (const file of files)
  for (const { runs, middle } of middles(file)) {
    if (runs.length > 1 && runs.some(hasMissed)) console.log(`\nof ${runs.length} runs:\n${describe(middle)}`);
    if (hasMissed(middle)) missed.push(middle.name);
  }
if (missed.length > 0) console.log(`\nMissed: ${missed.join('; ')}`);
if (broken.size > 0) console.log(`\nEnded with an error: ${[...broken].join(', ')}`);
process.exit(missed.length + broken.size > 0 ? 1 : 0);
