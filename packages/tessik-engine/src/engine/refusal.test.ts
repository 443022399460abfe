/*
 * Makes a real write fail with ENOSPC, through Linux's `/dev/full`, and checks the Chinese record
 * made from it.
 */
import { writeFile } from 'node:fs/promises';
import { expect, it } from 'vitest';
import { errorRecord } from './refusal.ts';

it.skipIf(process.platform !== 'linux')('says in words that the disk is full', async () => {
  const error = await writeFile('/dev/full', 'a song').catch((fault: unknown) => fault);
  expect(errorRecord(error, 'zh')).toEqual({ code: 'disk.full', message: '磁盘满了，请腾出一些空间', issues: [] });
});
