/*
 * Gives subagents what they need of the conversation that hands them work, and carries their news
 * back to it. subCtx gathers it into one object, mostly of callbacks that are called later for a
 * given subagent. Some of these keep the settings as they were when the object was made, others
 * read them afresh. A subagent may work in a copy of the project, and its tool calls are then
 * checked against the rules from two points of view.
 */
import { resolve } from 'node:path';
import type { AgentTool } from '@earendil-works/pi-agent-core';
import { modelBeside } from '@lumivane/ai/local-host';
import { toolGroups } from '@lumivane/ai/plan';
import { subagentTools, type TaskCtx, type ToolRequest } from '@lumivane/ai/subagents';
import { wireSessionId, withUniqueCallIds } from '@lumivane/ai/turn';
import type { AgentTier, DelegationEvent, SessionConfig, ThinkingLevel } from '@lumivane/core/channels';
import { noModel } from '@lumivane/core/failures';
import { newId } from '@lumivane/core/formats';
import type { AppWindow } from '@lumivane/runtime';
import { alog, configs, guardSetting, isVibe, kernelName, permGuard, winOf } from '../../guard/index.ts';
import { fitTogether } from '../../images/index.ts';
import {
  aiErrorEvent,
  aiModels,
  type ChatModel,
  effortFor,
  isSubscription,
  modelFor,
  pickModel,
  pickTier,
  tierEffort,
} from '../../models/index.ts';
import { hearAgent } from '../../open-chats/index.ts';
import { phones } from '../../phone-control/index.ts';
import { allowProjectRoot } from '../../project-files/index.ts';
import { laneOf } from '../phone/index.ts';
import { planFor, systemFor } from '../prompts/index.ts';
import { sendReport } from '../reports/index.ts';
import { noteDelegation } from '../work-beside/index.ts';
import { clearLostCopies, makeWorktree } from '../worktrees/index.ts';
import { loadAgents } from './agent-files.ts';

/** A conversation that hands work out. */
export interface Delegator {
  /**
   * Used only when winOf knows no window for the conversation, which may have moved to another
   * since.
   */
  window: AppWindow;
  sid: string;
  /** The conversation's tools, made for one of its subagents. */
  toolsFor(asker: ToolRequest & { label: string }): Promise<AgentTool[]>;
}

/**
 * Matched by exact name. "medium" is missing here because modelOfSpec gives it the ordinary agent
 * model, so it brings no effort of its own.
 */
const TIERS: AgentTier[] = ['small', 'large', 'max'];
const LEVELS: ThinkingLevel[] = ['off', 'minimal', 'low', 'medium', 'high', 'xhigh', 'max'];

export const agentSend =
  ({ window, sid }: Delegator) =>
  (event: DelegationEvent): void => {
    noteDelegation(sid, event);
    hearAgent(winOf.get(sid) ?? window, sid, event);
  };

export const notifier =
  ({ window, sid }: Delegator, wf?: boolean) =>
  (parent: string, title: string, text: string): void =>
    sendReport(winOf.get(sid) ?? window, sid, { type: 'sub_done', parent, title, text, wf });

async function modelOfSpec(spec: string): Promise<ChatModel | undefined> {
  const tier = TIERS.find((name) => name === spec);
  if (tier) return pickTier(tier);
  if (spec === 'medium') return pickModel('agent');
  if (spec === 'fast') return pickModel('ocr');
  // Only the first slash divides: "a/b/c" is provider "a" with model "b/c". A word without a
  // slash, such as "inherit", names no model.
  const [provider, ...id] = spec.split('/');
  return id.length > 0 ? (await aiModels()).getModel(provider, id.join('/')) : undefined;
}

async function modelAndLevel(config: SessionConfig | undefined, spec = 'inherit', effort?: string) {
  const own = await modelFor(config?.model, 'agent');
  // A spec whose lookup fails counts as naming no model, and modelBeside decides from the
  // conversation's own.
  const model = modelBeside(own, await modelOfSpec(spec).catch(() => undefined));
  if (!model) throw noModel();
  const tier = TIERS.find((name) => name === spec);
  // The effort asked for comes first, in any case, so "HIGH" is "high"; an unknown word is
  // ignored. Next comes the tier's effort, and last the conversation's.
  const level = LEVELS.find((name) => name === effort?.toLowerCase()) ?? (tier && tierEffort(tier, model));
  return { model, thinkingLevel: effortFor('agent', model, level ?? config?.effort) };
}

/**
 * In a working copy the guard reads the user's rules from the copy's root. They must also hold as the conversation
 * reads them: for the copy's twin of a forbidden file, and for the project's own files reached from the copy.
 */
function underProjectRules(tool: AgentTool, sid: string, copy: string): AgentTool {
  const execute: AgentTool['execute'] = async (id, args, ...rest) => {
    const input = args as Record<string, unknown>;
    // The same call as seen from the copy: with the copy at /w, "src/a.ts" becomes "/w/src/a.ts",
    // and a command gets a cd in front. A single quote in the copy's path is closed, escaped and
    // reopened, or it would end the quoting early.
    const fromCopy = {
      ...input,
      ...(typeof input.path === 'string' && { path: resolve(copy, input.path) }),
      ...(tool.name === 'bash' && { command: `cd '${copy.replaceAll("'", "'\\''")}' && ${input.command}` }),
    };
    // Both forms are judged before the tool runs, and a throw from either stops the call. The tool
    // then gets its arguments unchanged; the second form exists for this check alone.
    for (const each of [input, fromCopy]) await permGuard.denied(sid, { tool: tool.name, input: each });
    return tool.execute(id, args, ...rest);
  };
  return { ...tool, execute };
}

/** What subagents get of a conversation. Project and model are those with which the turn began. */
export async function subCtx({ sid, toolsFor }: Delegator): Promise<TaskCtx> {
  // Not awaited, so that clearing up doesn't delay the subagents.
  void clearLostCopies();
  const config = configs.get(sid);
  const root = config?.root ?? '';
  return {
    sessionId: wireSessionId(sid),
    agents: await loadAgents(root, toolGroups(planFor(sid)).includes('phone')),
    model: (spec, effort) => modelAndLevel(config, spec, effort),
    // The other settings are read anew for each prompt, but the root stays the one from the start,
    // or the copy's, and ultra is off for subagents.
    systemPrompt: (copy) => systemFor(sid, { ...configs.get(sid), root: copy ?? root, ultra: false }, true),
    async tools(label, request) {
      const copy = request.root;
      const own = await toolsFor({ ...request, label, root: copy ?? root });
      const tools = subagentTools(own, request, process.platform === 'win32');
      // Without a copy the tools already work in the conversation's own root, and need no second
      // check.
      return copy ? tools.map((tool) => underProjectRules(tool, sid, copy)) : tools;
    },
    async worktree(id) {
      // Null without a project to copy; the subagent's tools then fall back to the conversation's
      // root.
      const worktree = isVibe(sid) && root ? await makeWorktree(root, id) : null;
      allowProjectRoot(worktree?.root);
      return worktree;
    },
    stream: withUniqueCallIds(
      async (model, context, options) => (await aiModels()).streamSimple(model, await fitTogether(context), options),
      new Set(),
      newId,
    ),
    phoneTiming: (call) => phones.timing(sid, call),
    ended: (id) => phones.endLane(laneOf(sid, id)),
    guard: guardSetting(),
    errorEvent: (raw) => aiErrorEvent(raw, kernelName(sid)),
    isSubscription,
    log: (...parts) => alog(sid, ...parts),
  };
}
