import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { type Command, REFUSALS } from '@lumivane/core/music';
import { placeNamed, refusal } from '../engine/index.ts';
import { patchOf } from '../samplers/index.ts';

/** What a command says of a track. */
export const trackOf = (command: Command) =>
  command.cmd === 'addTrack' ? command.track : command.cmd === 'updateTrack' ? command : undefined;

/** Refuses an instrument whose file is there, but in which nothing could ever sound. */
export function checkInstruments(commands: readonly Command[], folder: string, libraryRoot: string): void {
  for (const { instrument } of commands.flatMap((command) => trackOf(command) ?? [])) {
    if (!instrument?.asset) continue;
    const { packId, path } = instrument.asset;
    const place = placeNamed(packId ? join(libraryRoot, packId) : folder, path);
    if (!existsSync(place) || patchOf(instrument, () => place)?.regions.length !== 0) continue;
    throw refusal(
      REFUSALS.fileFormat,
      `这个乐器里没有能响的采样：${path}`,
      `No sample of this instrument can sound: ${path}`,
    );
  }
}
