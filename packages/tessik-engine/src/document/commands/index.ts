/*
 * Gathers the commands of the other files into one table and is the way in to them. What comes
 * from outside goes through checkCommand first, which finds the command by name and checks its
 * fields; runCommand then carries it out without checking again.
 */
import { type Command, type CommandName, REFUSALS } from '@lumivane/core/music';
import Type from 'typebox';
import { checkerOf, refusal } from '../../engine/index.ts';
import type { Commands, Edit } from '../edit.ts';
import { record } from '../schemas.ts';
import { audioCommands } from './audio.ts';
import { automationCommands } from './automation.ts';
import { clipCommands } from './clips.ts';
import { mixerCommands } from './mixer.ts';
import { noteCommands } from './notes.ts';
import { songCommands } from './song.ts';
import { trackCommands } from './tracks.ts';

/**
 * Names have to differ between the files, as a later spread would silently replace an earlier
 * command.
 */
const commands: Commands<CommandName> = {
  ...trackCommands,
  ...clipCommands,
  ...noteCommands,
  ...audioCommands,
  ...songCommands,
  ...mixerCommands,
  ...automationCommands,
};

export const schemaOf = (name: CommandName) => record({ cmd: Type.Literal(name), ...commands[name].fields });

export const commandNames = Object.keys(commands) as CommandName[];

/**
 * A checker is built when its command first comes in and kept for the next time.
 */
const checkers = new Map<string, (command: unknown) => void>();

/** Refuses what comes from outside and isn't a command with the right fields. */
export function checkCommand(command: unknown): asserts command is Command {
  const name = (command as { cmd?: unknown } | null)?.cmd;
  // hasOwn keeps inherited names such as toString from passing as commands.
  if (typeof name !== 'string' || !Object.hasOwn(commands, name))
    throw refusal(REFUSALS.badRequest, `没有这个命令：${String(name)}`, `There is no such command: ${String(name)}`);
  let check = checkers.get(name);
  if (!check) {
    check = checkerOf(name, schemaOf(name as CommandName));
    checkers.set(name, check);
  }
  check(command);
}

export function runCommand(edit: Edit, command: Command): void {
  // The compiler can't tie the looked-up run to this very command, hence the cast.
  commands[command.cmd].run(edit, command as never);
}
