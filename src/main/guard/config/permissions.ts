import { homedir } from 'node:os';
import { type CardAnswer, createPermGuard, libraryGuard, type PermCard } from '@lumivane/ai/guard';
import { LOCAL_PROVIDER } from '@lumivane/ai/local-host';
import { usageOf } from '@lumivane/ai/metrics';
import { isVibeSid } from '@lumivane/ai/plan';
import type { Usage } from '@lumivane/core/channels';
import { getFolder } from '@lumivane/runtime';
import { resolvedVaultRoot } from '../../library/index.ts';
import { aiModels, isSubscription, pickModel } from '../../models/index.ts';
import { realWindows } from '../../window-list/index.ts';
import { askGate, changePermRule, permRules } from '../approvals/index.ts';
import { alog } from '../log/index.ts';
import { configs, levelOf, winOf } from './conversations.ts';
import { disk } from './disk.ts';

/** A review that takes longer than the user would is given up, and the user is asked. */
const REVIEW_TIMEOUT_MS = 30_000;

let countReview: (sid: string, usage: Usage) => void = () => {};

/** Says where what the reviews of a conversation's calls have cost is added. */
export function countReviewsBy(count: typeof countReview): void {
  countReview = count;
}

async function review(systemPrompt: string, prompt: string, stop?: AbortSignal, sid = ''): Promise<string> {
  const model = await pickModel('review');
  if (!model) throw new Error('no review model');
  // The user's words, which the review repeats, may have been kept on this computer for a secret in them.
  if (configs.get(sid)?.model?.provider === LOCAL_PROVIDER && model.provider !== LOCAL_PROVIDER)
    throw new Error('no review model on this computer');
  const signal = AbortSignal.any([AbortSignal.timeout(REVIEW_TIMEOUT_MS), ...(stop ? [stop] : [])]);
  const reply = await (await aiModels()).completeSimple(
    model,
    { systemPrompt, messages: [{ role: 'user', content: prompt, timestamp: Date.now() }] },
    { maxTokens: 1024, maxRetries: 2, maxRetryDelayMs: 5000, signal },
  );
  const usage = usageOf(reply, isSubscription(model.provider));
  if (usage) countReview(sid, usage);
  if (reply.stopReason === 'error' || reply.stopReason === 'aborted')
    throw new Error(reply.errorMessage || 'review failed');
  return reply.content.map((block) => (block.type === 'text' ? block.text : '')).join('');
}

type ShowCard = (sid: string, card: PermCard, signal?: AbortSignal) => Promise<CardAnswer> | null;

let showElsewhere: ShowCard = () => null;

/** Says in which windows a card shows. Null leaves it to the window of the conversation's last turn. */
export function showCardsBy(show: ShowCard): void {
  showElsewhere = show;
}

/** The one guard of all engines. */
export const permGuard = createPermGuard({
  perm(sid) {
    const config = configs.get(sid);
    const root = config?.root || undefined;
    return {
      mode: levelOf(sid),
      root,
      guarded: root && !isVibeSid(sid) ? libraryGuard(root) : undefined,
    };
  },
  home: homedir(),
  windows: process.platform === 'win32',
  own: () => ({ data: getFolder('userData'), library: resolvedVaultRoot() }),
  disk,
  rules: permRules,
  addRule: (rule) => void changePermRule({ op: 'add', list: 'allow', rule }),
  ask: (sid, card, signal) =>
    showElsewhere(sid, card, signal) ?? askGate(winOf.get(sid) ?? realWindows()[0], sid, card, signal),
  complete: review,
  log: alog,
});

/** Resolves when the call may run, after a card if need be; fails with a text for the model otherwise. */
export const approveCall = permGuard.check;
