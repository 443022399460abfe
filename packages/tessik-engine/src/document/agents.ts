import { type Command, newPathsOf, type Reference } from '@lumivane/core/music';
import { type Context, confine } from '../engine/index.ts';

/** An agent names only files of the project and of the sound library, wherever in a command the path stands. */
export const checkAgentPaths = (
  commands: readonly Command[],
  folder: string,
  { options }: Pick<Context, 'options'>,
  references?: readonly Reference[],
): void => confine(newPathsOf(commands, references), folder, options.libraryRoot || undefined);
