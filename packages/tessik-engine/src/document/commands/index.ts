import { type Command, type CommandName, REFUSALS } from '@lumivane/core/music';
import Type from 'typebox';
import { Compile, type Validator } from 'typebox/compile';
import { refusal } from '../../engine/index.ts';
import type { Commands, Edit } from '../edit.ts';
import { record } from '../schemas.ts';
import { audioCommands } from './audio.ts';
import { automationCommands } from './automation.ts';
import { clipCommands } from './clips.ts';
import { mixerCommands } from './mixer.ts';
import { noteCommands } from './notes.ts';
import { songCommands } from './song.ts';
import { trackCommands } from './tracks.ts';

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

const validators = new Map<string, Validator>();

/** Refuses what comes from outside and isn't a command with the right fields. */
export function checkCommand(command: unknown): asserts command is Command {
  const name = (command as { cmd?: unknown } | null)?.cmd;
  if (typeof name !== 'string' || !Object.hasOwn(commands, name))
    throw refusal(REFUSALS.badRequest, `没有这个命令：${String(name)}`, `There is no such command: ${String(name)}`);
  let validator = validators.get(name);
  if (!validator) {
    validator = Compile(schemaOf(name as CommandName));
    validators.set(name, validator);
  }
  if (validator.Check(command)) return;
  const [fault] = validator.Errors(command);
  const place = `${name}${fault.instancePath}`;
  throw refusal(
    REFUSALS.badRequest,
    `命令的参数不对：${place} ${fault.message}`,
    `Wrong argument: ${place} ${fault.message}`,
  );
}

export function runCommand(edit: Edit, command: Command): void {
  commands[command.cmd].run(edit, command as never);
}
