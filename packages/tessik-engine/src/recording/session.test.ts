/*
 * Checks that overlapping writes of one session end with the content of the last call.
 */
import { expect, it } from 'vitest';
import { folderWith } from '../../../../tests/harness/folder.ts';
import { endSession, lostSessions, type Session, writeSession } from './session.ts';

it('keeps the newest notes of a recording when a slow disk takes them one upon the other', async () => {
  const folder = folderWith({ 'recordings/take.wav': '' });
  const session = { id: 'a', song: 'Song', pid: process.pid, files: [], passes: [{ from: 0, to: 0 }] };
  const writes = Array.from({ length: 20 }, (_, to) =>
    writeSession(folder, { ...session, passes: [{ from: 0, to, round: 1, zeroMs: 0 }] } as unknown as Session),
  );
  await Promise.all(writes);
  // A session of this process counts as running until it is ended, and lostSessions() would leave
  // it out.
  endSession(session as unknown as Session);
  expect(await lostSessions(folder, 'Song')).toMatchObject([{ passes: [{ to: 19 }] }]);
});
