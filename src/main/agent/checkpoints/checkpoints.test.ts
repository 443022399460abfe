/*
 * Puts checkpoints through their whole course on real files: capture, rewind, undo, diff, copy and
 * failure. `project` makes a folder and a conversation, and its `write` plays one tool call of a
 * turn, so a test is mostly a series of writes followed by a look at the files or the stored
 * records. Each test gets a fresh `userData` folder, while the count of conversations runs on, so
 * no id comes twice.
 */
import { randomBytes } from 'node:crypto';
import fs from 'node:fs';
import { join } from 'node:path';
import { setLang } from '@lumivane/core/i18n';
import { setFolder } from '@lumivane/runtime';
import { beforeEach, expect, it } from 'vitest';
import { folderWith } from '../../../../tests/harness/folder.ts';
import { captureFile, checkpoints, copyRecords, turnDiff } from './index.ts';

setLang('en');
let data: string;
let chats = 0;
beforeEach(() => {
  data = folderWith();
  setFolder('userData', data);
});

function project(files: Parameters<typeof folderWith>[0]) {
  const root = folderWith(files);
  // On disk a run of other characters becomes one underscore: `.vibe::1` has its records in
  // `checkpoints/.vibe_1`, which `records` lists.
  const sid = `.vibe::${++chats}`;
  const at = (name: string) => join(root, name);
  // The order matters: `begin` sets the turn that `captureFile` keeps the file for, the capture
  // has to see the old content, and `settle` comes once the new content is there. It gets the path
  // that the capture gave, which for a link is that of its target.
  async function write(turn: string, name: string, content: string) {
    checkpoints.begin(sid, turn);
    const path = await captureFile(sid, at(name), root);
    fs.writeFileSync(at(name), content);
    await checkpoints.settle(sid, path);
  }
  return { root, sid, at, write, records: () => fs.readdirSync(join(data, 'checkpoints', `.vibe_${chats}`)) };
}

// Random bytes would not survive a detour through text. In `t2` the same file is written as `a`
// and as `link`; kept under both names, it could come back as `a1` instead of the original bytes.
// `b` returns to `b1`, what `t3` found, since `t1` is not rewound.
it('rewinds turns byte for byte, also a file changed under two names', async () => {
  const bytes = randomBytes(3000);
  const { root, sid, at, write, records } = project({ a: bytes, b: 'b0' });
  fs.symlinkSync('a', at('link'));
  await write('t1', 'b', 'b1');
  await write('t2', 'a', 'a1');
  await write('t2', 'link', 'a2');
  await write('t3', 'a', 'a3');
  await write('t3', 'b', 'b3');
  await write('t3', 'new', '');
  expect(await checkpoints.rewind(sid, ['t2', 't3'])).toEqual([
    { path: at('a'), existed: true },
    { path: at('b'), existed: true },
    { path: at('new'), existed: false },
  ]);
  expect([fs.readFileSync(at('a')), fs.readFileSync(at('b'), 'utf8')]).toEqual([bytes, 'b1']);
  expect([fs.readdirSync(root), records()]).toEqual([
    ['a', 'b', 'link'],
    ['journal', 't1.json', 'undo'],
  ]);
  // The rewind moved the records of `t2` and `t3` into `undo`. Taking it back restores these as
  // well as the files, so both turns can be rewound again.
  await checkpoints.undoRewind(sid);
  expect(['a', 'b', 'new'].map((name) => fs.readFileSync(at(name), 'utf8'))).toEqual(['a3', 'b3', '']);
  expect(records()).toEqual(['journal', 't1.json', 't2.json', 't3.json']);
});

it('brings deleted files back with their permissions, also from records of a former version', async () => {
  const { sid, at, write } = project({ 'tool.sh': 'run', secret: 'key', old: 'old' });
  const modeOf = (name: string) => (fs.statSync(at(name)).mode & 0o777).toString(8);
  fs.chmodSync(at('tool.sh'), 0o755);
  fs.chmodSync(at('secret'), 0o600);
  for (const name of ['tool.sh', 'secret', 'old']) await write('t', name, 'changed');
  const record = join(data, 'checkpoints', `.vibe_${chats}`, 't.json');
  const { modes, ...stored } = JSON.parse(fs.readFileSync(record, 'utf8'));
  expect(stored[at('old')]).toBe(Buffer.from('old').toString('base64'));
  // A record without a mode for a file still has to give back its content.
  delete modes[at('old')];
  fs.writeFileSync(record, JSON.stringify({ ...stored, modes }));
  await copyRecords(sid, `${sid}-restarted`);
  // With the files gone, their permissions can come only from the record.
  for (const name of ['tool.sh', 'secret', 'old']) fs.rmSync(at(name));
  await checkpoints.rewind(`${sid}-restarted`, ['t']);
  expect([modeOf('tool.sh'), modeOf('secret'), fs.readFileSync(at('old'), 'utf8')]).toEqual(['755', '600', 'old']);
});

it('changes nothing when it can’t keep what it is about to replace', async () => {
  const { sid, at, write } = project({ a: 'a0' });
  await write('t', 'a', 'a1');
  // A folder where the undo file belongs makes saving it fail, which has to happen before any
  // project file is touched.
  fs.mkdirSync(join(data, 'checkpoints', `.vibe_${chats}`, 'undo'));
  await expect(checkpoints.rewind(sid, ['t'])).rejects.toThrow();
  expect(fs.readFileSync(at('a'), 'utf8')).toBe('a1');
});

// For `t1` the end state is what `t3` found in `a`, which is `one`; `t2` never changed that file
// and is passed over. With an empty list the journal supplies the later turns. Without a list the
// file is compared as it is now, and `edited` is never set.
it('compares a file with what the next turn to change it found', async () => {
  const { sid, at, write } = project({ binary: '\0' });
  await write('t1', 'a', 'one');
  await write('t2', 'binary', 'text');
  await write('t3', 'a', 'three');
  // The later turns may be on another branch, of which the caller doesn't know.
  for (const later of [['t2', 't3'], []])
    expect(await turnDiff(sid, 't1', at('a'), later)).toEqual({ before: '', after: 'one' });
  expect(await turnDiff(sid, 't3', at('a'))).toEqual({ before: 'one', after: 'three' });
  expect(await turnDiff(sid, 't2', at('binary'))).toEqual({ binary: true });
  expect(await turnDiff(sid, 't2', at('a'))).toBeNull();
  expect(await turnDiff(sid, 't3', at('a'), [])).not.toHaveProperty('edited');
  fs.writeFileSync(at('a'), 'three, and a line of the user');
  expect(await turnDiff(sid, 't3', at('a'), [])).toHaveProperty('edited', true);
});

it('restores what it can, and keeps the records until all is back', async () => {
  const { sid, at, write } = project({ a: 'a0', b: 'b0' });
  await write('t', 'a', 'a1');
  await write('t', 'b', 'b1');
  fs.rmSync(at('a'));
  // A folder in place of `a` can't be overwritten. `b` comes back all the same, and the second
  // rewind works only because the record of `a` outlived the failure.
  fs.mkdirSync(at('a'));
  await expect(checkpoints.rewind(sid, ['t'], [at('a')])).rejects.toThrow(`could not be restored: ${at('a')}`);
  expect(fs.readFileSync(at('b'), 'utf8')).toBe('b0');
  fs.rmdirSync(at('a'));
  await checkpoints.rewind(sid, ['t']);
  expect(fs.readFileSync(at('a'), 'utf8')).toBe('a0');
});

it('gives a copy of the conversation a way back of its own', async () => {
  const { sid, at, write } = project({ a: 'a0' });
  await write('t', 'a', 'a1');
  const copy = `${sid}-copy`;
  await copyRecords(sid, copy);
  await checkpoints.rewind(copy, ['t']);
  expect(fs.readFileSync(at('a'), 'utf8')).toBe('a0');
  // The rewind used up the copy's record, not the one it was copied from.
  expect([await checkpoints.otherTurns(copy, []), await checkpoints.otherTurns(sid, [])]).toEqual([[], ['t']]);
});

it('fails a capture that it cannot store', async () => {
  const { sid, write } = project({ a: 'a0' });
  // A plain file where the records' folder should be. The capture rejects before `write` reaches
  // the project file.
  fs.writeFileSync(join(data, 'checkpoints'), '');
  await expect(write('t', 'a', 'a1')).rejects.toThrow();
  expect(await checkpoints.changed(sid, 't')).toEqual([]);
});

// `diskName` lets dots through, so `..` with the turn `config` would point at `config.json` in
// `userData`. In `../..` the slash becomes an underscore, which leaves an ordinary name, so that
// rewind finds nothing and doesn't throw.
it.each(['..', '.', ''])('refuses the conversation id %j', async (sid) => {
  fs.writeFileSync(join(data, 'config.json'), '{}');
  expect(() => checkpoints.begin(sid, 'config')).toThrow('Not a valid');
  await expect(checkpoints.rewind(sid, ['config'])).rejects.toThrow('Not a valid');
  await checkpoints.rewind('../..', ['../config']);
  expect(fs.existsSync(join(data, 'config.json'))).toBe(true);
});
