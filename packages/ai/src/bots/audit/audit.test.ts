/*
 * Builds logs with `chainLine`, damages them in one place and checks which file and line
 * `verifyLines` names. The helper `verify` treats each list of lines as one monthly file, in
 * order. Damage usually shows one line later, because a line's hash is held by its successor.
 */
import { expect, it } from 'vitest';
import type { AuditEvent } from '../ports/index.ts';
import { chainLine, parseLine, verifyLines } from './index.ts';

/**
 * The event brings a false `prev` to show that `chainLine` overwrites it. Lines that don't parse
 * are skipped when looking for the previous one.
 */
async function chain(count: number, start: string[] = []): Promise<string[]> {
  const lines = [...start];
  for (let i = 0; i < count; i++) {
    const event: AuditEvent = { at: i, hostId: 'h', by: 'bot', k: 'call', prev: 'forged' };
    lines.push(chainLine(lines.findLast((line) => parseLine(line)) ?? null, event));
  }
  return lines;
}
const verify = (...files: string[][]) =>
  verifyLines(files.map((lines, i) => ({ name: `2026-0${i + 1}.jsonl`, lines })));
const without = (line: string) => JSON.stringify({ ...parseLine(line), prev: undefined });

it('shows where a line was changed, removed or stripped', async () => {
  const lines = await chain(5);
  expect(lines.map((line) => String(parseLine(line)?.prev).length)).toEqual([0, 64, 64, 64, 64]);
  expect(await verify(lines)).toEqual({ ok: true });
  const changed = lines.with(2, lines[2]!.replace('"at":2', '"at":7'));
  expect(await verify(changed)).toEqual({ ok: false, file: '2026-01.jsonl', line: 4 });
  expect(await verify(lines.toSpliced(1, 1))).toMatchObject({ line: 2 });
  expect(await verify(lines.with(3, without(lines[3]!)))).toMatchObject({ line: 4 });
});

it('accepts old lines before the first chain only, torn lines anywhere, and whole months that are gone', async () => {
  const old = ['{"k":"old"}', '{"k":"older"}'];
  const months = [await chain(3, old), await chain(3), await chain(2, ['{"half', ''])];
  expect(await verify(...months)).toEqual({ ok: true });
  expect(await verify(months[0]!, months[2]!)).toEqual({ ok: true });
  const stripped = months[1]!.with(0, without(months[1]![0]!));
  expect(await verify(months[0]!, stripped)).toEqual({ ok: false, file: '2026-02.jsonl', line: 1 });
  expect(await verify(old, stripped)).toMatchObject({ line: 2 });
  expect(parseLine(months[2]![2]!)?.prev).toBe('');
});
