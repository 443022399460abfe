/*
 * Offers the tool by which a conversation leaves plan mode. It shows the finished plan to the user
 * as a question, and setMode stores the permission level that follows.
 */
import type { AgentTool } from '@earendil-works/pi-agent-core';
import { normalizePerm } from '@lumivane/ai/guard';
import { PLAN_TOOL, planToolDecl } from '@lumivane/ai/plan';
import { tx } from '@lumivane/core/i18n';
import { askQuestion, configs } from '../../guard/index.ts';
import { hearAgent } from '../../open-chats/index.ts';
import type { ToolScope } from './tool.ts';

/** The tool that ends plan mode, for a conversation that is in it. */
export function planTools({ window, sid }: Pick<ToolScope, 'window' | 'sid'>): AgentTool[] {
  // An empty list, not an error: outside plan mode the group simply adds nothing to the turn.
  if (normalizePerm(configs.get(sid)?.perm) !== 'plan') return [];
  return [
    planToolDecl({
      ask(plan, options, signal) {
        const input = { placeholder: tx('对方案的意见（可选）') };
        const card = { title: tx('方案好了'), detail: plan, plan: PLAN_TOOL, options, input };
        return askQuestion(window, sid, card, signal);
      },
      setMode(perm) {
        // Stored before the window hears of it, so that whoever reacts to the event finds the new
        // level.
        configs.patch(sid, { perm });
        hearAgent(window, sid, { type: 'perm', perm });
      },
    }),
  ];
}
