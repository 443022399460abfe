/*
 * Tries the staging of the music engine in temporary folders, with small files that hold just
 * their own names. The first test goes from an empty source through a complete engine to one that
 * lacks a needed file; the second takes away an optional one.
 */
import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { stageEngine } from './native-engine.ts';

function places() {
  const folder = mkdtempSync(join(tmpdir(), 'stage-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const [from, to] = [join(folder, 'from'), join(folder, 'to')];
  mkdirSync(from);
  return { from, to, put: (...names: string[]) => names.forEach((name) => void writeFileSync(join(from, name), name)) };
}

it('replaces a whole engine only by a whole one', () => {
  const { from, to, put } = places();
  const stage = () => stageEngine({ from, to, system: 'mac' });
  stage();
  expect(readdirSync(to)).toEqual([]);
  put('tessik_node.darwin-arm64.node', 'tessik-plugin-worker', 'tessik-sep-worker');
  stage();
  expect(stage()).toBe('已是最新');
  // Three engine files and the `.stamp` beside them.
  expect(readdirSync(to)).toHaveLength(4);
  rmSync(join(from, 'tessik-sep-worker'));
  expect(stage).toThrow('tessik-sep-worker');
  // The error comes before the first removal, so the staged engine still stands whole.
  expect(readdirSync(to)).toHaveLength(4);
});

it('takes away an old separation worker on Windows, which goes without', () => {
  const { from, to, put } = places();
  put('tessik_node.win32-x64.node', 'tessik-plugin-worker.exe', 'tessik-sep-worker.exe');
  stageEngine({ from, to, system: 'win' });
  rmSync(join(from, 'tessik-sep-worker.exe'));
  // The staged worker now has no source, so the engine doesn't count as up to date and is staged
  // again without it.
  stageEngine({ from, to, system: 'win' });
  expect(readdirSync(to).sort()).toEqual(['.stamp', 'tessik-plugin-worker.exe', 'tessik_node.win32-x64.node']);
});
