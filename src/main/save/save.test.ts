/*
 * Checks that saved files and added lines outlast power cuts, full disks, held files and failing
 * calls. The ways in `ways` run against a disk in memory whose power goes at the n-th flush; n
 * counts up from 1 until a save gets through, so a cut at each flush before that is tried. Other
 * cases wrap this disk so that single calls fail, or take the real one where the system itself
 * matters. Each attempt gets a new disk and saving, as both carry state from one call to the next.
 */
import fs from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it, vi } from 'vitest';
import { folderWith } from '../../../tests/harness/folder.ts';
import { type Disk, disk as realDisk } from './disk.ts';
import { createSaving } from './saving.ts';
import { type Fate, PowerCut, simulatedDisk } from './simulated-disk.ts';

const former = 'the former text, long enough to be torn';
const later = 'and the later one, which is longer than the former by some words';
const target = '/library/set/cards/a.md';

type Saving = ReturnType<typeof createSaving>;

/**
 * With `held`, the disk refuses to rename anything onto the target, so the save has to take
 * another route. `saveFileNow` gives no promise and throws directly, hence the two result types.
 */
const ways: Record<string, { held?: boolean; save: (saving: Saving) => Promise<void> | void }> = {
  text: { save: (saving) => saving.saveFile(target, later) },
  bytes: { save: (saving) => saving.saveFile(target, Buffer.from(later)) },
  pieces: {
    save: (saving) =>
      saving.inOrder([target], ({ save }) =>
        save(
          target,
          [later.slice(0, 9), '', later.slice(9)].map((piece) => Buffer.from(piece)),
        ),
      ),
  },
  copy: { save: (saving) => saving.inOrder([target], ({ copy }) => copy('/picked', target)) },
  'text at once': { save: (saving) => saving.saveFileNow(target, later) },
  'text into a held file': { held: true, save: (saving) => saving.saveFile(target, later) },
  'text at once into a held file': { held: true, save: (saving) => saving.saveFileNow(target, later) },
};

/** Saves with the power going at the n-th flush; null once the save gets through before that. */
async function cutAt(n: number, way: (typeof ways)[string], fate: Fate) {
  const disk = simulatedDisk({ held: way.held ? [target] : [] });
  disk.put(target, former);
  disk.put('/picked', later);
  // Comes after the files are put there and starts the count anew, so n = 1 is the first flush of
  // the save itself.
  disk.cutPowerAtFlush(n);
  const saving = createSaving(disk.disk, disk.disk);
  let saved = true;
  try {
    await way.save(saving);
  } catch (error) {
    // The cut may arrive as the cause of another error. Any other failure has to surface: counted
    // as a cut, it would keep the loop over n going without end.
    if (!(error instanceof PowerCut) && !((error as Error).cause instanceof PowerCut)) throw error;
    saved = false;
  }
  return { saved, files: disk.after(fate) };
}

describe('saving while the power goes', () => {
  for (const [name, way] of Object.entries(ways)) {
    it.each<Fate>(['drops', 'keeps', 'tears'])(
      `${name}: a whole content stays when the disk %s the rest`,
      async (fate) => {
        // Needs no upper limit: if a save flushes twice, n = 1 and n = 2 cut it, and n = 3 gets
        // through and returns.
        for (let n = 1; ; n += 1) {
          const { saved, files } = await cutAt(n, way, fate);
          if (saved) {
            expect(files.get(target)).toBe(later);
            // Getting through at n = 2 would mean a single flush, which can't cover both the bytes
            // and the name in the folder.
            expect(n).toBeGreaterThan(2);
            return;
          }
          // A held target can't be replaced by a rename, so it may be torn itself. Then a file
          // beside it, ending in `.partial`, must hold a whole content.
          const hidden = [...files].filter(([path]) => path.endsWith('.partial')).map(([, text]) => text);
          if (way.held)
            expect([files.get(target), ...hidden]).toSatisfy((all) => all.includes(former) || all.includes(later));
          else expect(files.get(target)).toBeOneOf([former, later]);
        }
      },
    );
  }

  it.each<Fate>(['drops', 'keeps', 'tears'])(
    'new files that share a flush of their folder are there whole or not at all when the disk %s the rest',
    async (fate) => {
      const places = ['/library/a.md', '/library/b.md'];
      for (let n = 1; ; n += 1) {
        const disk = simulatedDisk();
        disk.put('/library/old.md', former);
        disk.cutPowerAtFlush(n);
        const { inOrder } = createSaving(disk.disk, disk.disk);
        // Both saves leave the folder to the one `flushFolder` that follows them. Until then a cut
        // may take a name, but a name that stays must have its whole content behind it.
        const options = { mode: null, flushesFolder: false };
        const saved = places.map((place) => inOrder([place], ({ save }) => save(place, later, options)));
        const done = await Promise.all(saved)
          .then(() => disk.disk.flushFolder('/library'))
          .then(() => true)
          .catch((error) => {
            if (!(error instanceof PowerCut)) throw error;
            return false;
          });
        // `Promise.all` gives up at the first failure, while the other save may still be at work.
        await Promise.allSettled(saved);
        const texts = places.map((place) => disk.after(fate).get(place));
        if (done) return expect(texts).toEqual([later, later]);
        for (const text of texts) expect(text).toBeOneOf([later, undefined]);
      }
    },
  );

  it('keeps the first file of a new folder once it is saved', async () => {
    const disk = simulatedDisk();
    const saving = createSaving(disk.disk, disk.disk);
    // With `drops`, files are found only through flushed names from the root down, so each new
    // folder must have been flushed into the one above it.
    await saving.makeFolder('/library/new/cards');
    await saving.saveFile('/library/new/cards/a.md', later);
    expect(disk.after('drops').get('/library/new/cards/a.md')).toBe(later);
  });
});

describe('saving', () => {
  it.each(Object.entries(ways))('%s: a full disk is an error and leaves the former file', async (_, way) => {
    // The files take 39 + 64 = 103 bytes and leave 20 for a content of 64. In one piece it gets 7,
    // 7 and 6 bytes in, then the disk is full. What was begun must be gone, as the whole list of
    // files is compared.
    const disk = simulatedDisk({ space: former.length + later.length + 20 });
    disk.put(target, former);
    disk.put('/picked', later);
    const saving = createSaving(disk.disk, disk.disk);
    await expect(async () => way.save(saving)).rejects.toThrow('ENOSPC');
    expect([...disk.after('keeps')]).toEqual([
      ['/library/set/cards/a.md', former],
      ['/picked', later],
    ]);
  });

  it.runIf(process.platform === 'linux')(
    'writes more than 2 GB, which is more than a system takes at once',
    async () => {
      const file = await realDisk.open('/dev/null', 'old');
      // One byte more than a signed 32-bit number can count. A write may take less than it is
      // given and tells how much, so the first check asks only for progress; the second offers
      // just the last byte.
      const bytes = new Uint8Array(2 ** 31);
      expect(await realDisk.write(file, bytes, 0)).toBeGreaterThan(0);
      expect(await realDisk.write(file, bytes, bytes.length - 1)).toBe(1);
      await realDisk.close(file);
    },
  );

  it('writes in order of arrival, also into a folder that is being moved', async () => {
    const disk = simulatedDisk();
    disk.put('/a/x', '0');
    const saving = createSaving(disk.disk, disk.disk);
    const order: string[] = [];
    // Waits 20 ms so that a job which ignores the order would overtake it. `quick` touches the
    // same file and `above` a folder over it, so both wait; `/ab` only shares letters with `/a`
    // and goes first.
    const slow = saving.inOrder(['/a/x'], async ({ save }) => {
      await new Promise((resolve) => setTimeout(resolve, 20));
      await save('/a/x', '1');
      order.push('slow');
    });
    const quick = saving.saveFile('/a/x', '2').then(() => order.push('quick'));
    const above = saving.inOrder(['/a', '/b'], async () => order.push('above'));
    const other = saving.inOrder(['/ab'], async () => order.push('other'));
    await Promise.all([slow, quick, above, other]);
    expect(order).toEqual(['other', 'slow', 'quick', 'above']);
    expect(disk.after('keeps').get('/a/x')).toBe('2');
  });

  it('leaves alone what another program writes while it holds the file', async () => {
    const disk = simulatedDisk({ held: [target] });
    disk.put(target, former);
    // The first look passes and the second throws, as if the file had changed in between. Since
    // the rename onto a held target fails, the check must be made again before the file itself is
    // written to.
    let looks = 0;
    const beforeReplacing = () => {
      if (looks++ > 0) throw new Error('written');
    };
    const { inOrder } = createSaving(disk.disk, disk.disk);
    const saved = inOrder([target], ({ save }) => save(target, later, { beforeReplacing }));
    await expect(saved).rejects.toThrow('written');
    expect([...disk.after('keeps')]).toEqual([[target, former]]);
  });

  it('moves a file to a place that a scanner holds for a moment', async () => {
    // The disk keeps this very array, so the `pop` after 30 ms frees the target while `move` is
    // still trying.
    const held = [target];
    const disk = simulatedDisk({ held });
    disk.put('/library/new', later);
    disk.put(target, former);
    setTimeout(() => held.pop(), 30);
    await createSaving(disk.disk, disk.disk).inOrder([target], ({ move }) => move('/library/new', target));
    expect([...disk.after('keeps')]).toEqual([[target, later]]);
  });

  it('goes on with the queue after a failure', async () => {
    const disk = simulatedDisk();
    const saving = createSaving(disk.disk, disk.disk);
    await expect(saving.saveFile('/missing/x', 'a')).rejects.toThrow('ENOENT');
    await saving.makeFolder('/missing');
    await saving.saveFile('/missing/x', 'b');
    expect(disk.after('keeps').get('/missing/x')).toBe('b');
  });

  it('keeps the permissions of the file it replaces', async () => {
    const disk = simulatedDisk();
    // Files created on this disk start with 0o644, so 0o600 at the end shows that the mode was
    // carried over.
    disk.put('/secret', 'a', 0o600);
    await createSaving(disk.disk, disk.disk).saveFile('/secret', 'b');
    expect(disk.modeOf('/secret')).toBe(0o600);
  });

  it('copies to a network drive that refuses to change permissions', async () => {
    const folder = folderWith({ picked: later });
    vi.spyOn(fs.promises, 'chmod').mockRejectedValueOnce(new Error('EPERM'));
    const { copyFile } = createSaving(realDisk, realDisk);
    await copyFile(join(folder, 'picked'), join(folder, 'copy'));
    expect(fs.readFileSync(join(folder, 'copy'), 'utf8')).toBe(later);
  });

  it('copies unreadable files aside under new names', () => {
    const disk = simulatedDisk();
    const saving = createSaving(disk.disk, disk.disk);
    // The second round finds `/config.json.broken` taken and counts on from 2, so the first copy
    // survives.
    for (const text of ['one', 'two']) {
      disk.put('/config.json', text);
      saving.setAside('/config.json');
    }
    expect(disk.after('drops').get('/config.json.broken')).toBe('one');
    expect(disk.after('drops').get('/config.json.2.broken')).toBe('two');
  });
});

describe('adding lines', () => {
  const log = '/library/log.jsonl';

  it.each<Fate>(['drops', 'keeps', 'tears'])(
    'loses no line that was reported as written when the disk %s the rest',
    async (fate) => {
      for (let n = 1; ; n += 1) {
        const disk = simulatedDisk();
        disk.put('/library/other', '');
        disk.cutPowerAtFlush(n);
        const saving = createSaving(disk.disk, disk.disk);
        const given: string[] = [];
        // Counts the lines up to the last one that was not passing, which vouches for those before
        // it: once `second` is written this is 4, both passing lines included. A passing line
        // alone raises nothing, as a cut may still take it.
        let written = 0;
        try {
          for (const line of ['passing', 'first', 'passing', 'second', 'third']) {
            given.push(line);
            await saving.inOrder([log], ({ append }) => append(log, [line], { isPassing: line === 'passing' }));
            if (line !== 'passing') written = given.length;
          }
        } catch (error) {
          if (!(error instanceof PowerCut)) throw error;
        }
        const lines = disk.after(fate).get(log)?.split('\n') ?? [];
        expect(lines.slice(0, written)).toEqual(given.slice(0, written));
        if (written === 5) return;
      }
    },
  );

  it('takes passing lines to the disk too, a moment later or once somebody waits for it', async () => {
    const disk = simulatedDisk();
    disk.put(log, 'first\n');
    const { inOrder, linesFlushed } = createSaving(disk.disk, disk.disk);
    const pass = (line: string) => inOrder([log], ({ append }) => append(log, [line], { isPassing: true }));
    await pass('passing');
    // The line is in the file but not flushed. A timer does that after 50 ms, so the next check is
    // repeated until it holds; `linesFlushed` doesn't wait for the timer.
    expect(disk.after('drops').get(log)).toBe('first\n');
    await vi.waitFor(() => expect(disk.after('drops').get(log)).toBe('first\npassing\n'));
    await pass('awaited');
    await linesFlushed(log);
    expect(disk.after('drops').get(log)).toBe('first\npassing\nawaited\n');
  });

  it('lets no line stand twice when a broken disk won’t take back what failed', async () => {
    const disk = simulatedDisk();
    disk.put(log, 'first\n');
    // How many calls fail before the rest succeed. Below zero, a call goes through.
    const failures = { flush: 1, cut: 2 };
    const fail = (step: keyof typeof failures) => {
      failures[step] -= 1;
      if (failures[step] >= 0) throw new Error('EIO');
    };
    const broken: Disk = {
      ...disk.disk,
      flush(file) {
        fail('flush');
        return disk.disk.flush(file);
      },
      cut(path, size) {
        fail('cut');
        return disk.disk.cut(path, size);
      },
    };
    const add = createSaving(broken, broken).gathered<string>(({ append }, path, lines) => append(path, lines));
    // The lines are written, then the flush fails and so does cutting them off again. Unless these
    // remains go before the next line is added, `b` and `c` would stand there twice.
    const results = await Promise.allSettled(['a', 'b', 'c'].map((line) => add(log, line)));
    expect(results.map(({ status }) => status)).toEqual(['rejected', 'fulfilled', 'fulfilled']);
    expect(disk.after('drops').get(log)).toBe('first\nb\nc\n');
  });

  it('takes back no line that another computer has added to a disk that was away', async () => {
    const disk = simulatedDisk();
    disk.put(log, 'first\n');
    let isAway = true;
    const reach = () => {
      if (isAway) throw new Error('EIO');
    };
    const removable: Disk = {
      ...disk.disk,
      flush(file) {
        reach();
        return disk.disk.flush(file);
      },
      cut(path, size) {
        reach();
        return disk.disk.cut(path, size);
      },
    };
    const { inOrder } = createSaving(removable, removable);
    const add = (line: string) => inOrder([log], ({ append }) => append(log, [line]));
    await expect(add('a long line')).rejects.toThrow('EIO');
    isAway = false;
    // These are 13 bytes. Cutting back to the 6 that stood before the failed line would now take
    // `theirs` too, so that cut must no longer happen.
    disk.put(log, 'first\ntheirs\n');
    await add('ours');
    expect(disk.after('drops').get(log)).toBe('first\ntheirs\nours\n');
  });

  it('leaves a full disk as it was, and goes on after a torn line', async () => {
    // 12 of 40 bytes are used, so 60 more don't fit and the part written is cut off again. The
    // later lines do fit: with a line break first, to end the torn line, the file comes to 26
    // bytes.
    const disk = simulatedDisk({ space: 40 });
    disk.put(log, 'first\n{"half');
    const { inOrder } = createSaving(disk.disk, disk.disk);
    const appendLines = (path: string, lines: string[]) => inOrder([path], ({ append }) => append(path, lines));
    await expect(appendLines(log, ['x'.repeat(60)])).rejects.toThrow('ENOSPC');
    expect(disk.after('keeps').get(log)).toBe('first\n{"half');
    await appendLines(log, ['second', 'third']);
    expect(disk.after('drops').get(log)).toBe('first\n{"half\nsecond\nthird\n');
  });

  it('writes together what comes together, in order with all else, and refuses only what doesn’t fit', async () => {
    const disk = simulatedDisk({ space: 40 });
    disk.put(log, '');
    const saving = createSaving(disk.disk, disk.disk);
    const done: string[] = [];
    const add = saving.gathered<string>(async (writing, path, lines) => {
      await writing.append(path, lines);
      done.push(lines.join());
    });
    const first = [add(log, 'a', true), add(log, 'b')];
    // The folder lies above the log, so this job parts the lines into two groups, one written
    // before it and one after.
    const between = saving.inOrder(['/library'], async () => done.push('between'));
    // 36 bytes are left, and these lines need 2 + 61 + 2 = 65. Together they fail, yet only the
    // long one may be refused.
    const later = [add(log, 'c'), add(log, 'x'.repeat(60)), add(log, 'd', true)];
    const results = await Promise.allSettled([...first, between, ...later]);
    expect(results.map(({ status }) => status === 'fulfilled')).toEqual([true, true, true, true, false, true]);
    expect(done).toEqual(['a,b', 'between', 'c', 'd']);
    expect(disk.after('drops').get(log)).toBe('a\nb\nc\nd\n');
  });
});
