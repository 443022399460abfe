// A skill's commands and hooks run without our hook. Those in a project's subfolders appear only once a file there is
// read, so the question of trust has never covered them.
import { type JsonRecord, listOf } from '@lumivane/core/formats';
import { scanClaudeCommands } from '../commands/index.ts';
import { recordOf } from '../streams/index.ts';
import { claudeConfigDir } from '../transcript/index.ts';

export function watchSkills(root: string, env: NodeJS.ProcessEnv) {
  let known: unknown[] | undefined;
  return {
    hear({ type, subtype, skills, slash_commands: commands, commands: changed }: JsonRecord): void {
      if (type !== 'system') return;
      if (subtype === 'init') known ??= [...listOf(skills), ...listOf(commands)];
      // A file that the message mentions brings its folder's skills into the very first list.
      if (subtype === 'commands_changed')
        known = listOf(changed).flatMap((entry) => (recordOf(entry).builtin === true ? [recordOf(entry).name] : []));
    },
    /** Whether it is the shell's own, the user's, or in the project's trusted configuration. */
    isKnown: (skill: string): boolean =>
      !!known?.includes(skill) || scanClaudeCommands(root, claudeConfigDir(env)).some(({ name }) => name === skill),
  };
}
