// One transfer: the checks, the source, and the choice of its road.
import type { TransferFailure, TransferReq, TransferResult } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { isUsable, notFoundText } from '../turns/index.ts';
import type { Run, Target } from './card.ts';
import { fail, infoOf, type TransferDeps } from './deps.ts';
import { lastSessionOf } from './lineage.ts';
import { tryResume } from './resume.ts';
import { hasMessages, readSource } from './source.ts';
import { blocked, fallbackOf, ZAZEDUZ } from './targets.ts';
import { toPortable } from './to-portable.ts';
import { toSession } from './to-session.ts';
import { toZazeduzChat } from './to-zazeduz.ts';

/**
 * Holds the checks that need no reading of the conversation. The first that fails gives the
 * answer, and undefined lets the transfer go on.
 */
function refusalOf({ registry, lineage }: TransferDeps, request: TransferReq): TransferFailure | undefined {
  const { sid, from, to, as } = request;
  const reason = blocked(request);
  if (reason) return fail(tx('这段对话不能转接'), reason);
  // ZAZEDUZ is exempt from the registry lookup, since its road in runTransfer uses no adapter.
  if (to !== ZAZEDUZ && !registry.get(to)) return fail(tx('转接的目标外壳无效'));
  if (to === ('zazeduz' in from ? ZAZEDUZ : from.shell)) return fail(tx('不能转接到同一个外壳'), 'same');
  // A new chat may not take an id that already has a lineage or a waiting block, or the two
  // histories would mix. An id equal to sid means no new chat.
  if (as && as !== sid && (lineage.get(as) || lineage.pending(as))) return fail(tx('找不到这段对话'), 'as');
  return undefined;
}

/** Looks once more when the cache says no: the user may just have installed the shell. */
async function usableTarget(deps: TransferDeps, id: string): Promise<Target> {
  const adapter = deps.registry.require(id);
  const cached = await infoOf(deps, id);
  // If the second look itself fails, the cached state stands and supplies the message below.
  const info = isUsable(cached) ? cached : await deps.shell(id, true).catch(() => cached);
  if (isUsable(info)) return { adapter, info };
  // The adapter's own text for the state comes first, then the general one. The throw becomes a
  // failure result in the service.
  throw new Error(adapter.meta.stateError?.[info.state]?.(info.name, info.version) ?? notFoundText(info.name));
}

/** None for a request that is out of step with the lineage, such as one that is repeated. */
function sessionToResume({ deps, request: { sid, from, to, into }, source }: Run): string | undefined {
  const last = deps.lineage.get(sid)?.segs.at(-1);
  // The last segment must be the request's shell and still open. After a move from claude to codex
  // the last segment is codex, so the same request sent again is out of step and resumes nothing.
  const isInStep = !('zazeduz' in from) && last?.shell === from.shell && last.to === undefined;
  return isInStep && !into ? lastSessionOf(source.lineage, to) : undefined;
}

export async function runTransfer(deps: TransferDeps, request: TransferReq): Promise<TransferResult> {
  const refusal = refusalOf(deps, request);
  if (refusal) return refusal;
  // Taken before the read, so that a change made while reading counts as later than the snapshot.
  const snapshotAt = Date.now();
  const source = await readSource(deps, request);
  if (!hasMessages(source.read.items)) return fail(tx('这段对话里没有可转接的内容'), 'empty');

  const run: Run = { deps, request, source, snapshotAt, told: false };
  // Branches off before usableTarget, which would demand a registered adapter.
  if (request.to === ZAZEDUZ) return toZazeduzChat(run);
  const target = await usableTarget(deps, request.to);
  const earlier = sessionToResume(run);
  // An undefined result is no failure: the transfer goes on as if there were no earlier session.
  const resumed = earlier && (await tryResume(run, target, earlier));
  if (resumed) return resumed;
  const fallback = fallbackOf(target.adapter, target.info);
  return fallback ? toPortable(run, target, fallback) : toSession(run, target);
}
