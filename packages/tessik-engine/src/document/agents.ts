import { resolve } from 'node:path';
import { type Command, newPathsOf, REFUSALS, type Reference, sameValue, type Tables } from '@lumivane/core/music';
import { type Context, confine, refusal } from '../engine/index.ts';
import { patchOf } from '../samplers/index.ts';
import { trackOf } from './instruments.ts';

/** Whether a microphone would be heard, perhaps from loudspeakers beside it. */
function opensInput(command: Command): boolean {
  const record = command.cmd === 'addTrack' ? command.track.record : command.cmd === 'setTrackRecord' && command;
  return !!record && (record.monitor ?? 'off') !== 'off';
}

/** A consent counts for one voice only. */
const agreementIn = (conversion: Record<string, unknown> = {}) => [conversion.modelHash, conversion.consent];

/**
 * Refuses what an agent may not say. It names only files of the project and of the sound library, wherever in a command
 * the path stands, and no instrument whose own file names others. The consent to a voice comes from the user.
 */
export function checkAgent(
  commands: readonly Command[],
  folder: string,
  { options }: Pick<Context, 'options'>,
  references?: readonly Reference[],
  tracks: Tables['tracks'] = {},
): void {
  const { libraryRoot } = options;
  if (commands.some(opensInput))
    throw refusal(
      REFUSALS.userOnly,
      '只有用户能打开输入监听：不要给 monitor',
      'Only the user can let an input be heard: leave out monitor',
    );
  confine(newPathsOf(commands, references), folder, libraryRoot || undefined);
  for (const track of commands.map(trackOf)) {
    const { instrument, voiceConversion } = track ?? {};
    if (instrument?.asset && !instrument.asset.packId) {
      const patch = patchOf(instrument, ({ path }) => resolve(folder, path));
      const paths = (patch?.regions ?? []).map(({ path }) => path);
      // They may have come from any file that the instrument includes: the refusal must not quote it.
      confine(paths, folder, libraryRoot || undefined, instrument.asset.path);
    }
    const own = track && 'trackId' in track ? tracks[track.trackId]?.voiceConversion : undefined;
    if (voiceConversion && 'consent' in voiceConversion && !sameValue(agreementIn(voiceConversion), agreementIn(own)))
      throw refusal(
        REFUSALS.userOnly,
        '只有用户能确认可以用这个声音：不要给 consent',
        'Only the user can agree to the use of a voice: leave out consent',
      );
  }
}
