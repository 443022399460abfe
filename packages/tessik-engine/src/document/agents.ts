import { type Command, pathsOfCommands, type Reference } from '@lumivane/core/music';
import { type Context, confine } from '../engine/index.ts';

/**
 * An agent names only files of the project and of the sound library, wherever in a command the path stands. References
 * go back whole with each change of their list, so those that the user has chosen elsewhere may stay on it.
 */
export function checkAgentPaths(
  commands: readonly Command[],
  folder: string,
  { options }: Pick<Context, 'options'>,
  references: readonly Reference[] = [],
): void {
  const known = new Set(references.map(({ path }) => path));
  const others = commands.map((command) =>
    command.cmd === 'setMetadata'
      ? { ...command, references: command.references?.filter(({ path }) => !known.has(path)) }
      : command,
  );
  confine(pathsOfCommands(others), folder, options.libraryRoot || undefined);
}
