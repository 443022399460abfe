/*
 * Answers requests about what bots have done: it pages through the audit log, rewinds a run's
 * changes in the library, and fetches a text by run and path. Listing also verifies the log, and a
 * rewind adds an entry of its own to it.
 */
import { tx } from '@lumivane/core/i18n';
import { isActiveRun } from '../lines/index.ts';
import type { AuditCheck } from '../ports/index.ts';
import { currentLibrary, writeAudit } from './engine.ts';
import { HostError, idOf, numberOf, textsOf, wholeOf } from './params.ts';
import type { Handlers } from './requests.ts';

export const activityRequests: Handlers = {
  async 'activity.list'(host, params) {
    const { audit } = currentLibrary(host).vs;
    const limit = wholeOf(params.limit, 1, 500, 100);
    const [botId, runId, before] = [idOf(params.botId), idOf(params.runId), numberOf(params.before)];
    // A check that throws counts as a broken log, so the events are still listed; a failing `list`
    // fails the whole request.
    const [check, events] = await Promise.all([
      audit.verify().catch((): AuditCheck => ({ ok: false, file: '', line: 0 })),
      audit.list({
        ...(botId && { botId }),
        ...(runId && { runId }),
        ...(params.effects !== undefined && { effects: textsOf(params.effects, 50, 50) }),
        ...(params.verdicts !== undefined && { verdicts: textsOf(params.verdicts, 5, 10) }),
        ...(before !== undefined && { before }),
        limit: limit + 1,
      }),
    ]);
    const broken = check.ok ? undefined : { file: check.file, line: check.line };
    // One event more than asked for is read just to learn whether others follow: with a limit of
    // 100, a 101st sets `more` and is cut off.
    return { items: events.slice(0, limit), more: events.length > limit, ...(broken && { broken }) };
  },

  async 'activity.rewindLibrary'(host, params, { device }) {
    const library = currentLibrary(host);
    const runId = idOf(params.runId);
    const run = runId ? (await library.rt.get(runId))?.run : undefined;
    if (!run) throw new HostError('not-found');
    // The status held in `runs` goes before the stored one.
    const status = library.runs.get(runId)?.status ?? run.status;
    if (isActiveRun(status) || status === 'paused')
      throw new HostError('invalid', tx('这次运行还没结束，先停下它再撤回'));
    if (!host.ports.library) throw new HostError('offline', tx('这台电脑上没有书库工具'));
    const { restored, skipped, used = [], failed = [] } = await host.ports.library.rewind(runId);
    // Written after the rewind, so one that throws leaves no entry. The counts are full while the
    // lists stop at 50: 70 skipped items give `skipped: 70` and 50 names.
    await writeAudit(library, {
      by: device,
      k: 'rewind',
      botId: run.botId,
      runId,
      restored: restored.length,
      skipped: skipped.length,
      ...(skipped.length > 0 && { skippedItems: skipped.slice(0, 50) }),
      ...(used.length > 0 && { usedItems: used.slice(0, 50) }),
      ...(failed.length > 0 && { failed: failed.length }),
    });
    return { restored, skipped, ...(failed.length > 0 && { failed }) };
  },

  async 'activity.formerText'(host, { runId, path }) {
    const text = host.ports.library?.former(idOf(runId), typeof path === 'string' ? path : '');
    // Without a library port the text is undefined, which becomes null.
    return { text: (await text) ?? null };
  },
};
