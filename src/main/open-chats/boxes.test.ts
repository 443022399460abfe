import { mkdtempSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setFolder } from '@lumivane/runtime';
import { expect, it, vi } from 'vitest';
import { createBoxes } from './boxes.ts';

const disk = vi.hoisted(() => ({ isFull: false }));
vi.mock('../save/index.ts', async (original) => {
  const { inOrder, ...others } = await original<typeof import('../save/index.ts')>();
  const save = async () => Promise.reject(new Error('No space left'));
  const inOrderHere: typeof inOrder = (paths, job) =>
    inOrder(paths, (writing) => job(disk.isFull ? { ...writing, save } : writing));
  return { ...others, inOrder: inOrderHere };
});

it('remembers in whose box a message is, also where the process ends while the disk is full', async () => {
  setFolder('userData', mkdtempSync(join(homedir(), 'data-')));
  const { boxes, recallBoxes, keepBoxes } = createBoxes();
  await recallBoxes();
  await keepBoxes();
  disk.isFull = true;
  boxes.set('m', 'phone');
  await keepBoxes();
  const next = createBoxes();
  await next.recallBoxes();
  expect([...next.boxes]).toEqual([['m', 'phone']]);
});
