/*
 * Checks what clearing removes and keeps, with real files and child processes. A child saves with
 * a hook that never resolves, so its complete hidden files stay beside their targets and its list
 * in `saved-in` names the folders. Between calls of `clearLeftovers`, given a patience of 0, the
 * tests age those files or kill the child. They share the module's state, such as the folders
 * noted so far.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { globSync, readdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterEach, expect, it, vi } from 'vitest';
import { folderWith } from '../../../tests/harness/folder.ts';
import { clearLeftovers, noteFolder } from './leftovers.ts';

/** Has written all words, and is about to replace the targets. */
const WRITER = `
import { inOrder, listFolders } from ${JSON.stringify(new URL('index.ts', import.meta.url).href)};
const [dataFolder, ...targets] = process.argv.slice(1);
listFolders(dataFolder);
const beforeReplacing = () => new Promise(() => process.stdout.write('.'));
for (const target of targets) void inOrder([target], ({ save }) => save(target, 'all the words', { beforeReplacing }));
setInterval(() => {}, 1000);`;

const stops: (() => Promise<unknown>)[] = [];
afterEach(async () => {
  vi.restoreAllMocks();
  await Promise.all(stops.splice(0).map((stop) => stop()));
});

async function writing(dataFolder: string, targets: string[]) {
  const child = spawn(process.execPath, ['--input-type=module', '-e', WRITER, dataFolder, ...targets]);
  // Listens from the start, so a child that has already ended, or is killed again after the test,
  // still resolves.
  const ended = once(child, 'exit');
  const kill = () => {
    child.kill('SIGKILL');
    return ended;
  };
  stops.push(kill);
  let said = '';
  for (const stream of [child.stdout, child.stderr])
    stream.on('data', (data) => {
      said += data;
    });
  // Every note begins with a line break, so the list splits into one part more than it has
  // folders: 4 folders give 5 parts.
  const folders = new Set(targets.map(dirname)).size;
  const [pid, lists] = [child.pid, join(dataFolder, 'saved-in')];
  await vi.waitFor(
    () => {
      expect(said).toBe('.'.repeat(targets.length));
      const list = readdirSync(lists).find((name) => name.startsWith(`${pid}-`))!;
      expect(readFileSync(join(lists, list), 'utf8').split('\n')).toHaveLength(folders + 1);
    },
    { timeout: 20_000 },
  );
  return kill;
}

const hidden = (folder: string) =>
  globSync('**/.*.partial', { cwd: folder }).map((path) => path.replace(/\.\d+\..*/, '').replace(/长+/, '长…'));
/**
 * Sets only the modification time back; the change time becomes now, which the test of equal ids
 * relies on.
 */
const dateHidden = (folder: string, secondsAgo: number) => {
  for (const path of globSync('**/.*.partial', { cwd: folder }))
    utimesSync(join(folder, path), new Date(), Date.now() / 1000 - secondsAgo);
};

// Wine shows linked packages as folders of their own, in which Node runs no TypeScript.
it.skipIf(process.platform === 'win32')(
  'clears each folder in which a killed process was saving, and keeps the only whole copy of what a target lost',
  async () => {
    // 82 characters of 3 bytes and `.md` make 249 bytes. With the ending the hidden name would
    // exceed 255, so it is cut, and clearing must find the target by its beginning.
    const long = `${'长'.repeat(82)}.md`;
    const folder = folderWith({
      'data/a': 'all the former words',
      'library/chats/1/x': '',
      'desktop/x': '',
      'torn/a.md': '',
      [`torn/${long}`]: '',
    });
    const at = (path: string) => join(folder, path);
    const targets = ['data/a', 'library/chats/1/chat.json', 'desktop/song.wav', 'torn/a.md', `torn/${long}`];
    const kill = await writing(at('data'), targets.map(at));
    await writing(at('data'), [at('desktop/film')]);
    expect(hidden(folder)).toHaveLength(6);

    dateHidden(folder, 120);
    await clearLeftovers(at('data'), 0);
    expect(hidden(folder), 'still being written').toHaveLength(6);

    await kill();
    dateHidden(folder, 0);
    await clearLeftovers(at('data'), 0);
    expect(hidden(folder), 'perhaps being written by another computer').toHaveLength(6);

    dateHidden(folder, 120);
    // 7 bytes, newer than the 13 hidden ones, count as a target cut short, so both copies stay.
    // `data/a` still has its 20 bytes, so its copy goes.
    for (const name of ['a.md', long]) writeFileSync(at(`torn/${name}`), 'all the');
    // The call before deleted the dead writer's list but noted the folders it couldn't clear; they
    // are found through this process's own list.
    await clearLeftovers(at('data'), 0);
    expect(hidden(folder).sort()).toEqual(['desktop/.film', 'torn/.a.md', 'torn/.长…']);
  },
);

it('tells its own saves from those of a killed process that had the same id', async () => {
  const folder = folderWith({ [`.a.${process.pid}.1.partial`]: 'words' });
  dateHidden(folder, 120);
  const leftAfterClearing = async () => {
    // A start of 1 marks the list as another process's, and clearing deletes it, so each call
    // needs a new one.
    const dataFolder = folderWith({ [`saved-in/${process.pid}-1`]: `${JSON.stringify(folder)}\n` });
    await clearLeftovers(dataFolder, 0);
    return hidden(folder);
  };
  expect(await leftAfterClearing()).toEqual(['.a']);
  // With the process seeming to start after the file's last change, the same id no longer protects
  // it.
  vi.spyOn(performance, 'timeOrigin', 'get').mockReturnValue(Date.now() + 1000);
  expect(await leftAfterClearing()).toEqual([]);
});

it('leaves the lists of its own threads', async () => {
  const list = `${process.pid}-${(Date.now() + 1000).toString(36)}`;
  const dataFolder = folderWith({ [`saved-in/${list}`]: '' });
  await clearLeftovers(dataFolder, 0);
  expect(readdirSync(join(dataFolder, 'saved-in'))).toContain(list);
});

it('lists a folder with the next save there when that could not be written at first', async () => {
  const folder = folderWith({ 'saved-in': 'in the way' });
  noteFolder(folder);
  await clearLeftovers(folder, 0);
  // Lets the failed attempt end: while one is running, `noteFolder` starts no other.
  await sleep(50);
  rmSync(join(folder, 'saved-in'));
  // The folder is already noted; the line kept from the failed attempt is what gets written.
  noteFolder(folder);
  await vi.waitFor(() => {
    const [list] = globSync('saved-in/*', { cwd: folder });
    expect(readFileSync(join(folder, list!), 'utf8')).toContain(JSON.stringify(folder));
  });
});
