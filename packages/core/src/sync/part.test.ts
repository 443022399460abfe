/*
 * Exercises syncs that are limited to some sets of a library, on two simulated devices that share
 * one simulated server and one clock. Each test starts from devices that agree, writes or deletes
 * on them, and compares the texts or conflicts after more runs. The order of runs matters: whoever
 * syncs first puts its version on the server, and the next one meets it there.
 */
import { expect, it } from 'vitest';
import { type SimulatedDevice, simulatedDevice } from './simulated-device.ts';
import { simulatedServer } from './simulated-server.ts';

const cards = (set: string, count: number) =>
  Object.fromEntries(Array.from({ length: count }, (_, n) => [`${set}/cards/${n}.md`, `${set} ${n}\n`]));
const LIBRARY = {
  ...{ 'A/.set.json': '{"name":"A"}', ...cards('A', 9) },
  ...{ 'B/.set.json': '{"name":"B"}', ...cards('B', 2), 'B/sources/notes.md': 'notes' },
};
const ONLY = { only: ['A'] };

/** Two devices that both hold the library. */
async function inStep(disk = {}) {
  let time = Date.UTC(2026, 0, 1);
  // Every reading is ten seconds after the last, so no two writes that ask this clock get the same
  // time.
  const now = () => (time += 10_000);
  const server = simulatedServer({}, now);
  const [one, other] = [1, 2].map(() => simulatedDevice({ server, now, ...disk })) as [
    SimulatedDevice,
    SimulatedDevice,
  ];
  for (const [path, text] of Object.entries(LIBRARY)) one.save(path, text);
  // In turn, not at once: the first run fills the empty server, and the second takes the library
  // from it.
  for (const device of [one, other]) await device.sync();
  return { server, one, other };
}

it('joins a new set with one of another device whose name is the same on their disks', async () => {
  const { one, other } = await inStep({ ignoresCase: true });
  for (const [device, set] of [
    [one, 'Biology'],
    [other, 'biology'],
  ] as const) {
    device.save(`${set}/.set.json`, JSON.stringify({ name: set, created: '2026-01-01' }));
    device.save(`${set}/cards/${device === one ? 'one' : 'other'}.md`, set);
    await device.sync({ only: [set] });
  }
  for (const device of [one, other]) await device.sync();
  expect(other.texts()).toEqual(one.texts());
  expect(other.texts()).toMatchObject({ 'Biology/cards/one.md': 'Biology', 'Biology/cards/other.md': 'biology' });
});

it('keeps a source that came from another set beside the new one of that name', async () => {
  const { one, other } = await inStep();
  // B's source has this name too and holds `notes`, the very text that the other device saves
  // below.
  one.save('A/sources/notes.md', 'others');
  await one.sync(ONLY);
  other.save('A/sources/notes.md', 'notes');
  await other.sync(ONLY);
  const sources = Object.entries(other.texts()).filter(([path]) => path.startsWith('A/sources/'));
  expect(sources.map(([, text]) => text).sort()).toEqual(['notes', 'others']);
});

it('tells both devices of a conflict', async () => {
  const { one, other } = await inStep();
  one.save('A/cards/1.md', 'one');
  other.save('A/cards/1.md', 'other');
  await one.sync(ONLY);
  // The other device meets the conflict first; the one that synced before it must still hear of it
  // in its next run.
  for (const device of [other, one])
    expect((await device.sync(ONLY)).conflicts).toEqual([expect.stringMatching(/^A\/cards\/1\.md/)]);
});

it('puts no older version over a newer one when a server has gone back to a backup', async () => {
  const { server, one, other } = await inStep();
  one.save('B/cards/1.md', 'B 1 and more\n');
  await one.sync();
  server.empty();
  // Without records its old `B 1` cannot be told from a new file, and it is what refills the
  // server.
  other.state = { files: {} };
  await other.sync({ resolve: 'restore' });
  await one.sync({ only: ['B'] });
  expect(Object.values(one.texts())).toContain('B 1 and more\n');
});

it('asks before a backup takes the place of what was written since', async () => {
  const { one, other } = await inStep();
  one.save('A/cards/new.md', 'new');
  await one.sync(ONLY);
  const backup = one.backup();
  one.save('A/cards/1.md', 'newer');
  one.save('A/cards/newer.md', 'newer');
  await one.sync(ONLY);
  one.restore(backup);
  // Only `A/cards/1.md` counts as replaced: it is recorded, unchanged here and later on the
  // server. `A/cards/newer.md` is missing here, so it would just be downloaded.
  await expect(one.sync()).rejects.toMatchObject({ where: 'local', replaced: 1 });
  await other.sync();
  expect(other.texts()).toMatchObject({ 'A/cards/1.md': 'newer', 'A/cards/newer.md': 'newer' });
});

it('brings the cards of another set along that a map has come to show', async () => {
  const { one, other } = await inStep();
  const map = {
    id: 'm',
    title: 'M',
    root: { node: 'n', card: '0', children: [{ node: 'x', card: 'B/new', children: [] }] },
  };
  // The card `B/new` stands for the file `B/cards/new.md`, which a run over A alone would leave
  // out.
  one.save('A/maps/m.map.json', JSON.stringify(map));
  one.save('B/cards/new.md', 'new');
  await one.sync();
  await other.sync(ONLY);
  expect(other.texts()['B/cards/new.md']).toBe('new');
});

it('keeps what earlier runs have settled, wherever a later one is killed', async () => {
  // Each round cuts the run one step later on fresh devices, until one gets through whole.
  for (let after = 0, isWhole = false; !isWhole; after++) {
    const { one, other } = await inStep();
    other.save('A/cards/new.md', 'new');
    await other.sync();
    one.save('A/cards/1.md', 'A 1, more');
    await one.sync(ONLY);
    one.save('B/cards/1.md', 'changed');
    isWhole = await one.sync({ only: ['B'], cut: { after, by: 'kill' } }).then(
      () => true,
      () => false,
    );
    one.save('A/cards/1.md', 'A 1, more and more');
    // Were the records from the run over A lost, this card would be downloaded again, and
    // `A/cards/1.md` would count as changed on both sides.
    one.files.delete('A/cards/new.md');
    expect((await one.sync()).conflicts, `killed after ${after}`).toEqual([]);
    expect(one.texts()).toEqual({
      ...LIBRARY,
      ...{ 'A/cards/1.md': 'A 1, more and more', 'B/cards/1.md': 'changed' },
    });
  }
});
