/*
 * Puts three simulated devices on one simulated server, disturbs them with random edits, cuts and
 * pauses, lets them settle, and checks that they end equal and that nothing owed is missing. The
 * long walk follows numbered words from the edit that adds them to the settled files or the trash.
 * The later tests share a smaller setup with an empty set, and those on deletion fill it with
 * cards and delete it on the first device. Choices come from a generator started with the seed, so
 * a seed that fails can be run again alone.
 */
import { expect, it } from 'vitest';
import { cardToMarkdown, parseCard } from '../formats/index.ts';
import { annotationPath, baseName, freeFileName } from '../library/index.ts';
import { type Cut, type SimulatedDevice, simulatedDevice } from './simulated-device.ts';
import { type Faults, simulatedServer } from './simulated-server.ts';
import { MassDeleteError } from './state.ts';

const STEPS = 3000;
const SEEDS = [1, 2];
const NAMES = ['A/a.md', 'A/b.md', 'A/deep/c d.md', 'A/e.txt', '书/一.md', '书/二.md', '书/.hidden.json', '书/x.bin'];
const PASSING = ['signInPage', 'cutsListings', 'full', 'hidesDotFiles'] as const;
/** What a run may fail with here. */
const EXPECTED = /Killed|No network|网页|网盘满了|（207）|以点开头|还在变|太多了|读不了本机的文件/;

/**
 * The closing semicolon counts: a word cut short, such as w0001 from w00012; is not found.
 */
const wordsIn = (texts: Iterable<string>) => new Set([...texts].flatMap((text) => text.match(/w\d+;/g) ?? []));

/** Three people write, rename and delete while their devices sync side by side. Gives the words that went missing. */
async function simulate(seed: number, faults: Faults, prepare?: (device: SimulatedDevice) => void) {
  let [state, time, words, conflicts] = [seed * 7919, Date.UTC(2026, 0, 1), 0, 0];
  const random = (below: number) => {
    state = (state * 48_271) % 2_147_483_647;
    return state % below;
  };
  const pick = <T>(items: readonly T[]) => items[random(items.length)]!;
  const now = () => ++time;
  const pause = async (most = random(30) === 0 ? 400 : 6) => {
    for (let turns = random(most); turns > 0; turns--) await null;
  };
  // A copy for each walk: steps switch faults on and off in it, which would otherwise carry over
  // to the next seed.
  const server = simulatedServer({ ...faults }, now);
  const devices = [1, 2, 3].map(() => simulatedDevice({ server, now, pause }));
  for (const device of devices) prepare?.(device);
  /** Saved, and not deleted by anybody who had them before their eyes. */
  const owed = new Set<string>();
  const release = (text: string) => wordsIn([text]).forEach((word) => void owed.delete(word));
  const running = new Map<SimulatedDevice, Promise<unknown>>();

  function edit({ files, save }: SimulatedDevice, path: string): void {
    const lines = files.get(path)?.text.split('\n') ?? [];
    const word = `w${String(++words).padStart(5, '0')};`;
    owed.add(word);
    // One edit in three takes out a line for the new one, and the words of that line are no longer
    // owed. At the position after the last line there is none to take, so nothing is released.
    release(lines.splice(random(lines.length + 1), random(3) === 0 ? 1 : 0, word).join());
    save(path, lines.join('\n'));
  }

  function rename({ files }: SimulatedDevice, from: string, to: string): void {
    // The check for a taken target also covers a rename to the same path, which would otherwise
    // delete the file. Words stay owed through a rename.
    if (!files.has(from) || files.has(to)) return;
    files.set(to, files.get(from)!);
    files.delete(from);
  }

  function remove({ files }: SimulatedDevice, path: string): void {
    // Releases what this device's version holds: words that another device has added to the file
    // meanwhile stay owed.
    release(files.get(path)?.text ?? '');
    files.delete(path);
  }

  async function sync(device: SimulatedDevice, cut?: Parameters<SimulatedDevice['sync']>[0]): Promise<boolean> {
    try {
      const result = await device.sync(cut).catch((error) => {
        if (!(error instanceof MassDeleteError)) throw error;
        return device.sync({ ...cut, resolve: pick(['restore', 'delete'] as const), asked: error });
      });
      conflicts += result.conflicts.length;
      return result.uploaded + result.changed.length + result.deletedRemote === 0;
    } catch (error) {
      if (!EXPECTED.test((error as Error).message)) throw error;
      return false;
    }
  }

  const somePath = () => `${pick(['', '', 'more/'])}${pick(NAMES)}`;
  for (let step = 0; step < STEPS; step++) {
    // Of 100 rolls 40 edit, 8 rename, 7 remove, 1 switches a fault on and 10 switch all off, so
    // that a fault lasts about ten steps. The other 34 start a sync, unless the device has one
    // going.
    const [device, roll] = [pick(devices), random(100)];
    if (roll < 40) edit(device, somePath());
    else if (roll < 48) rename(device, somePath(), somePath());
    else if (roll < 52) remove(device, somePath());
    else if (roll < 55) remove(device, pick([...device.files.keys(), '']));
    else if (roll < 56) server.faults[pick(PASSING)] = true;
    else if (roll < 66) for (const fault of PASSING) server.faults[fault] = false;
    else if (!running.has(device)) {
      const cut = random(3) === 0 ? { after: random(60), by: pick(['network', 'kill'] as const) } : undefined;
      const folders = [...new Set(Array.from(device.files.keys(), (path) => path.split('/')[0]!))];
      const only = random(2) === 0 ? folders.filter(() => random(2) === 0) : undefined;
      running.set(
        device,
        sync(device, { cut, only }).then(() => running.delete(device)),
      );
    }
    // The jump of 30 seconds waits until no run is going, while 50 or 700 milliseconds may pass in
    // the middle of one.
    time += pick([0, 0, 0, 50, 700, running.size > 0 ? 0 : 30_000]);
    await pause(pick([10, 300, 3000]));
  }
  await Promise.all(running.values());

  // A fault left on could make the runs below fail again and again, and they would not come to
  // rest.
  for (const fault of PASSING) server.faults[fault] = false;
  for (let round = 0, quiet = 0; quiet < devices.length; round++) {
    expect(round, 'runs until all is quiet').toBeLessThan(30);
    time += 100_000;
    // Rest means three quiet runs in a row, one for each device. Any change or expected failure
    // starts the count again.
    quiet = (await sync(devices[round % devices.length]!)) ? quiet + 1 : 0;
  }
  const [first, ...others] = devices.map((device) => device.texts());
  for (const other of others) expect(other).toEqual(first);
  // Each line was saved as one word, so any other line shows that joining versions has damaged a
  // file.
  const lines = Object.values(first!).flatMap((text) => text.split('\n'));
  expect(
    lines.filter((line) => !/^w\d+;$/.test(line)),
    'broken lines',
  ).toEqual([]);
  expect(conflicts).toBeGreaterThan(20);

  // The first device's files speak for all, as they were just found equal, but each device has a
  // trash of its own.
  const [kept, trashed] = [wordsIn(lines), wordsIn(devices.flatMap(({ trash }) => trash))];
  const missing = [...owed].filter((word) => !kept.has(word));
  return {
    onlyInTrash: missing.filter((word) => trashed.has(word)),
    lost: missing.filter((word) => !trashed.has(word)),
  };
}

const SERVERS: Record<string, Faults> = {
  'keeps to the rules': {},
  'has weak tags': { weakTags: true },
  'keeps half uploads': { keepsHalves: true },
  'ignores conditions and keeps half uploads': { ignoresConditions: true, keepsHalves: true },
  'has no tags and ignores conditions': { noTags: true, ignoresConditions: true },
};

it.each(Object.keys(SERVERS))(
  'keeps every word and ends equal on a server that %s',
  { timeout: 600_000 },
  async (name) => {
    for (const seed of SEEDS) {
      const { onlyInTrash, lost } = await simulate(seed, SERVERS[name]!);
      // The seed stands on both sides so that a failure shows which walk it was.
      expect({ seed, lost }).toEqual({ seed, lost: [] });
      // Two uploads of one size in one second look alike without tags: there the trash is the last resort.
      if (!SERVERS[name]!.noTags) expect({ seed, onlyInTrash }).toEqual({ seed, onlyInTrash: [] });
    }
  },
);

it('notices when devices trust conditions that the server ignores', { timeout: 600_000 }, async () => {
  const { onlyInTrash } = await simulate(1, { ignoresConditions: true }, (device) => {
    // Set before the first sync, so that it holds from the start. Words that then survive in the
    // trash alone show that the check for them in the test above can fail.
    device.state.server = { atomic: true };
  });
  expect(onlyInTrash).not.toEqual([]);
});

const cardOf = (id: string, source: string) =>
  cardToMarkdown({ id, set: 'A', kind: 'excerpt', source, excerpt: id, note: '', tags: [], created: '2026-01-01' });

const SET = { 'A/.set.json': '{"name":"A"}', 'A/maps/m.map.json': '{}' };

/** Three devices with an empty set that come to one server, with cuts and pauses by chance. */
function meeting(seed: number) {
  let [state, time] = [seed * 7919, Date.UTC(2026, 0, 1)];
  const random = (below: number) => {
    state = (state * 48_271) % 2_147_483_647;
    return state % below;
  };
  const now = () => ++time;
  const pause = async () => {
    for (let turns = random(random(9) === 0 ? 200 : 5); turns > 0; turns--) await null;
  };
  const server = simulatedServer({}, now);
  const devices = [1, 2, 3].map(() => simulatedDevice({ server, now, pause }));
  for (const { save } of devices) for (const [path, text] of Object.entries(SET)) save(path, text);
  const sync = async (device: SimulatedDevice, cut?: Cut) => {
    // A MassDeleteError gets no answer here: like other failures it passes if its message matches,
    // and the run is over.
    await device.sync({ cut }).catch((error) => expect(error.message).toMatch(EXPECTED));
  };
  const cutSync = (device: SimulatedDevice) =>
    sync(device, random(2) ? { after: random(40), by: random(2) ? 'kill' : 'network' } : undefined);

  async function settle(pause = 100_000): Promise<Record<string, string>> {
    // A fixed nine rounds, three for each device, with no check for quiet: what has not settled by
    // then fails the comparison below.
    for (let round = 0; round < 9; round++) {
      time += pause;
      await sync(devices[round % 3]!);
    }
    const [first, ...others] = devices.map((device) => device.texts());
    for (const other of others) expect(other, `seed ${seed}`).toEqual(first);
    return first!;
  }
  return { random, devices, sync, cutSync, settle };
}

it.each(['论文.pdf', '网页.md'])(
  'leaves cards and annotations with their own source when devices share the name %s',
  async (name) => {
    for (let seed = 1; seed <= 100; seed++) {
      const { random, devices, sync, cutSync, settle } = meeting(seed);
      const books: { id: string; text: string }[] = [];
      const cardPath = ({ id }: { id: string }) => `A/cards/${id}.md`;
      // Adds a book as three files, a card, its source and the annotations, each of which holds
      // the book's id. The end of the test can so tell when one of them has gone to another book.
      function take({ files, save }: SimulatedDevice): void {
        const id = `book${books.length}`;
        const book = { id, text: `${id} `.repeat(1 + random(3)) };
        books.push(book);
        // Free on this device alone: two that have not synced yet choose the same name, which is
        // the clash under test.
        const path = `A/sources/${freeFileName(name, Array.from(files.keys(), baseName))}`;
        // Folders are listed by name: the card goes ahead of its source.
        save(cardPath(book), cardOf(id, path.slice(2)));
        save(path, book.text);
        save(annotationPath(path), JSON.stringify({ texts: [{ id, text: id }] }));
      }
      function writeInCard({ files, save }: SimulatedDevice): void {
        // The book may be another device's. Where its card has not arrived, nothing is written.
        const path = cardPath(books[random(books.length)]!);
        const card = files.has(path) && parseCard(files.get(path)!.text, 'A');
        if (card) save(path, cardToMarkdown({ ...card, note: `${card.note}\n\nnote ${random(1000)}` }));
      }
      await Promise.all(
        devices.map(async (device) => {
          if (random(2)) await sync(device);
          take(device);
          for (let run = 0; run < 4; run++) {
            await cutSync(device);
            if (random(3) === 0) writeInCard(device);
            // Two times in three no book is added. Otherwise a full run comes first, and a device
            // ends with one to five books of its own.
            if (random(3) > 0) continue;
            await sync(device);
            take(device);
          }
        }),
      );
      const files = await settle();
      // Goes from each card to the source that it cites now. Missing annotations give no id, and
      // two books joined in one file would give an id like book0,book3: neither equals what was
      // taken.
      const found = books.map((book) => {
        const { source } = parseCard(files[cardPath(book)]!, 'A')!;
        const { texts } = JSON.parse(files[annotationPath(`A/${source}`)] ?? '{"texts":[]}');
        return { id: texts.map(({ text }: { text: string }) => text).join(), text: files[`A/${source}`] };
      });
      expect(found, `seed ${seed}`).toEqual(books);
    }
  },
);

it('makes no second source of one that devices have copied and edited before they sync', async () => {
  const names = ['cited.ipynb', 'alone.ipynb', 'page.md'];
  for (let seed = 1; seed <= 100; seed++) {
    const { random, devices, sync, cutSync, settle } = meeting(seed);
    const [first, ...others] = devices as [SimulatedDevice, ...SimulatedDevice[]];
    first.save('A/cards/c.md', cardOf('c', 'sources/cited.ipynb'));
    for (const name of names) first.save(`A/sources/${name}`, `${name}\n`);
    const wasInStep = random(2) === 0;
    if (wasInStep) for (const device of devices) await sync(device);
    for (const { files } of others) for (const [path, file] of first.files) files.set(path, { ...file });
    // As after another address was set for the server.
    for (const device of devices) device.state = { files: {} };
    await sync(first);
    await Promise.all(
      devices.map(async (device, n) => {
        // The index gives 0, 1 or 2 letters x, so devices that edit the same source differ in both
        // text and length.
        if (random(2)) for (const name of names) device.save(`A/sources/${name}`, `edit ${'x'.repeat(n)} ${name}\n`);
        for (let run = 0; run < 3; run++) await cutSync(device);
      }),
    );
    const paths = Object.keys(await settle()).filter((path) => path.startsWith('A/'));
    // Exactly six paths: a second copy of a source under a new name in the set would be a seventh.
    // Files outside A/ are not looked at.
    const expected = [...Object.keys(SET), 'A/cards/c.md', ...names.map((name) => `A/sources/${name}`)];
    expect(paths.sort(), `seed ${seed}`).toEqual(expected.sort());
  }
});

/** Three devices with a collection of six cards, which the first has just deleted. */
async function deletedCollection(seed: number) {
  const { devices, settle, ...others } = meeting(seed);
  const [first, second, third] = devices as [SimulatedDevice, SimulatedDevice, SimulatedDevice];
  // Else the device would ask before it deletes more than half.
  for (let n = 0; n < 9; n++) first.save(`B/${n}.md`, `${n}`);
  // With the nine above and the two of the set that makes 17 files. The first device deletes 8 of
  // them, just under half.
  for (let n = 0; n < 6; n++) first.save(`A/cards/${n}.md`, cardOf(String(n), 'sources/x.md'));
  for (const device of devices) await others.sync(device);
  // Gone from this disk but not yet synced: the server and the other devices still have
  // everything.
  for (const path of [...first.files.keys()]) if (path.startsWith('A/')) first.files.delete(path);
  async function isWhole(): Promise<boolean> {
    // Nine rounds of 250 seconds let 37.5 minutes pass, against 15 with the default pause.
    const files = await settle(250_000);
    const cards = Object.keys(files).filter((path) => path.startsWith('A/cards/'));
    return 'A/.set.json' in files && cards.length === 6 && files['A/cards/3.md']!.includes('new words');
  }
  return { ...others, first, second, third, isWhole };
}

const WRITTEN = `${cardOf('3', 'sources/x.md')}\nnew words\n`;

it('keeps a collection whole that one device deletes while another writes in it', async () => {
  const broken: number[] = [];
  for (let seed = 1; seed <= 100; seed++) {
    const { random, sync, cutSync, first, second, third, isWhole } = await deletedCollection(seed);
    second.save('A/cards/3.md', WRITTEN);
    // In about one seed of three both runs may be cut off, each with an even chance.
    const run = random(3) === 0 ? cutSync : sync;
    await Promise.all([run(first), run(second), random(2) ? sync(third) : undefined]);
    if (!(await isWhole())) broken.push(seed);
  }
  expect(broken).toEqual([]);
});

it('keeps a collection whole whose deletion begins while a device that has written in it lists its files', async () => {
  const { sync, second, isWhole } = await deletedCollection(1);
  second.save('A/cards/3.md', WRITTEN);
  const { server } = second;
  const { answer } = server;
  // Lets the deletion begin at one exact point. The first request for the cards folder puts the
  // old answer back, so that this happens once, and removes the set's file and two cards; the
  // listing then shows four cards of six.
  server.answer = (call) => {
    if (!call.url.endsWith('/A/cards/')) return answer(call);
    server.answer = answer;
    for (const name of ['.set.json', 'cards/4.md', 'cards/5.md']) server.files.delete(`library/A/${name}`);
    return answer(call);
  };
  await sync(second);
  // The listing lacked these two, yet the device must not take that for a deletion and drop its
  // own.
  expect(Object.keys(second.texts())).toEqual(expect.arrayContaining(['A/cards/4.md', 'A/cards/5.md']));
  expect(await isWhole()).toBe(true);
});

it('keeps a collection whole of which only the written card has come back to the server', async () => {
  const { sync, first, isWhole } = await deletedCollection(1);
  await sync(first);
  // Put on the server by hand after the deletion, so no device has synced this version. Its time
  // is a day after the simulated clock starts.
  const written = { bytes: new TextEncoder().encode(WRITTEN), mtime: Date.UTC(2026, 0, 2), tag: '"written"' };
  first.server.files.set('library/A/cards/3.md', written);
  expect(await isWhole()).toBe(true);
});
