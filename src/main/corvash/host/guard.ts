// The permission guard, cards and run log of all conversations, as the hub uses them.
import { appToolsForBots } from '@lumivane/ai/library-tools';
import { alog, askGate, askQuestion, configs, disk, isChosenFolder, levelOf, permGuard } from '../../guard/index.ts';
import type { KvDeps } from '../adapter/index.ts';
import { mirrorLog } from '../diag/index.ts';
import { unqualifiedTool } from '../mcp-name/index.ts';

export { askGate, askQuestion, disk, isChosenFolder };

export const delegatedReadOnly = (sid: string) => Boolean(configs.get(sid)?.botReadOnly);

/** The library tools that a bot's delegation may use; nothing for a chat that may use all. */
export function delegatedAppTools(sid: string): string[] | undefined {
  const { botReadOnly, botEditOnly, botTools } = configs.get(sid) ?? {};
  if (botReadOnly || botEditOnly || botTools?.app === 'none') return [];
  return botTools && appToolsForBots(botTools.app);
}

export const check: KvDeps['check'] = async (sid, call, ...card) => {
  if (delegatedReadOnly(sid)) throw new Error('Read-only delegation cannot approve an escalation');
  // Our own server is named anew at every start, so a rule with that name would end with it.
  await permGuard.check(sid, { ...call, alias: unqualifiedTool(call.tool) }, ...card);
};

export const ruled: KvDeps['ruled'] = permGuard.ruled;

export const getPerm: KvDeps['getPerm'] = (sid) => (delegatedReadOnly(sid) ? 'plan' : levelOf(sid));

export const setPerm: KvDeps['setPerm'] = (sid, perm) =>
  configs.patch(sid, { perm: delegatedReadOnly(sid) ? 'plan' : perm });

export const log: KvDeps['log'] = (sid, ...parts) => {
  alog(sid, ...parts);
  mirrorLog(sid, parts);
};
