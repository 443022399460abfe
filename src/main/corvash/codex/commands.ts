/*
 * Builds the command list of a Codex chat from a fixed goal command and the skills that Codex
 * reports for the chat's folder.
 */
import type { CmdEntry } from '@lumivane/core/channels';
import type { CommandsCtx } from '../adapter/index.ts';
import { codexSkillsToCommands } from '../commands/index.ts';
import type { Rpc } from '../streams/index.ts';
import { askCodex } from './query.ts';

/** The hub handles it itself. The page translates its texts. */
const GOAL_COMMAND: CmdEntry = {
  name: 'goal',
  desc: '给这段对话设一个长任务目标，Codex 会一直做到完成',
  kind: 'cmd',
  src: 'system',
  hint: '目标 · pause · resume · clear',
};

export async function codexCommands(ctx: CommandsCtx, live?: Rpc): Promise<CmdEntry[]> {
  const skills = codexSkillsToCommands(await askCodex(ctx, 'skills/list', { cwds: [ctx.root] }, live));
  // A skill that is also called `goal` is dropped, so the name stays with the command that the hub
  // handles.
  return [GOAL_COMMAND, ...skills.filter(({ name }) => name !== GOAL_COMMAND.name)];
}
