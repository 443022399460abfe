import { open, rm } from 'node:fs/promises';
import { inOrder } from '../save/index.ts';

/** Moves a finished file over the empty one that holds its name. */
export async function deliver(from: string, path: string): Promise<void> {
  try {
    {
      await using finished = await open(from, 'r+');
      await finished.sync();
    }
    await inOrder([path], ({ move }) => move(from, path));
  } catch (error) {
    await rm(path, { force: true });
    throw error;
  }
}
