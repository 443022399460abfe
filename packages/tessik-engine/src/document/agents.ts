import { type Command, pathsOfCommands } from '@lumivane/core/music';
import { type Context, confine } from '../engine/index.ts';

/** An agent names only files of the project and of the sound library, wherever in a command the path stands. */
export const checkAgentPaths = (
  commands: readonly Command[],
  folder: string,
  { options }: Pick<Context, 'options'>,
): void => confine(pathsOfCommands(commands), folder, options.libraryRoot || undefined);
