/*
 * Shows the install queue: proposals from agents that wait for an answer, then the install jobs by
 * ascending id. Rows read jobs, packs and sounds from the shared store and hand every action to
 * install.ts by id, keeping no state of their own. A click on a job's name leaves the queue for
 * the details of its pack.
 */
import { fromEnglish, translated, tx } from '@lumivane/core/i18n';
import type { LibraryJob } from '@lumivane/core/music';
import { Pause, Play, X } from 'lucide-react';
import { sizeText } from '../../frame/updates/index.ts';
import { IconButton } from '../../kit/controls/index.ts';
import { hasEnded, type InstrumentBrowser, useInstrumentBrowser } from './browser.ts';
import { libraryErrorText } from './errors.ts';
import { FailureActions } from './FailureActions.tsx';
import { InstallButton } from './InstallButton.tsx';
import { clearFinishedJobs, confirmAgentRequest, rejectAgentRequest, steerJob } from './install.ts';
import { Rights } from './rights.tsx';

/**
 * Each text is a function, so the translation is looked up while a row renders and not once when
 * the module loads. The Record type demands an entry for each job state.
 */
const STATES: Record<LibraryJob['state'], () => string> = {
  queued: () => tx('排队中'),
  downloading: () => tx('下载中'),
  paused: () => tx('已暂停'),
  installing: () => tx('安装中'),
  failed: () => tx('没有装成'),
  done: () => tx('已安装'),
  canceled: () => tx('已取消'),
};

const MINUTE = 60;

/** How far a download is, how fast, and for how long still. */
function progressText({ bytesDone, bytesTotal, bytesPerSec }: LibraryJob['progress']): string {
  const parts = [`${sizeText(bytesDone)} / ${sizeText(bytesTotal)}`];
  // Without a known speed the division would give no usable time, so only the sizes are shown.
  if (bytesPerSec > 0) {
    // With 100 of 400 bytes done at 4 per second, 75 seconds remain, shown as 1 minute. Rounding
    // up first turns 59.2 seconds into 60, which is also 1 minute, so the minute text never says
    // 0.
    const seconds = Math.ceil((bytesTotal - bytesDone) / bytesPerSec);
    const left =
      seconds < MINUTE ? tx('还要 {n} 秒', { n: seconds }) : tx('还要 {n} 分', { n: Math.round(seconds / MINUTE) });
    parts.push(left);
  }
  return parts.join(' · ');
}

/**
 * Both fields are needed: LibraryPanel draws a detail only outside the queue view.
 */
const showPack = (pack: string) => useInstrumentBrowser.setState({ view: 'browse', detail: { pack } });

/** One install: how far it is, and what can be done about it. */
export function JobRow({ job }: { job: LibraryJob }) {
  const { id, pack, instruments, state, progress, error } = job;
  const name = useInstrumentBrowser(({ packs }) => packs[pack]?.name ?? pack);
  // Sounds are keyed by pack and instrument, as in 'pack#instrument'. Only the first instrument of
  // a job lends its name; without an instrument list the row shows the pack's name alone.
  const sound = useInstrumentBrowser(({ sounds }) => instruments && sounds.get(`${pack}#${instruments[0]}`)?.name);
  const { bytesDone, bytesTotal } = progress;
  const isUnderWay = state === 'downloading' || state === 'paused';
  // Failure actions aim at a single instrument only if the job has exactly one; otherwise they get
  // the spot of the pack.
  const entry = instruments?.length === 1 ? instruments[0] : undefined;
  return (
    <li className="mu-lib-card" data-job={state} data-pack={pack}>
      <button type="button" className="mu-lib-name" title={tx('详情')} onClick={() => showPack(pack)}>
        {sound ? `${name} · ${sound}` : name}
      </button>
      {(state === 'queued' || state === 'downloading') && (
        <IconButton label={tx('暂停')} onClick={() => void steerJob('pause', id)}>
          <Pause size={13} aria-hidden />
        </IconButton>
      )}
      {state === 'paused' && (
        <IconButton label={tx('继续')} onClick={() => void steerJob('resume', id)}>
          <Play size={13} aria-hidden />
        </IconButton>
      )}
      {!hasEnded(job) && (
        <IconButton label={tx('取消')} onClick={() => void steerJob('cancel', id)}>
          <X size={13} aria-hidden />
        </IconButton>
      )}
      {isUnderWay && <progress value={bytesDone} max={bytesTotal || 1} aria-label={tx('进度')} />}
      <span
        className="mu-lib-note"
        role={error ? 'alert' : undefined}
        title={error?.message ? fromEnglish(error.message) : undefined}
      >
        {error ? libraryErrorText(error) : STATES[state]()}
        {isUnderWay && ` · ${progressText(progress)}`}
      </span>
      {state === 'failed' && error && (
        <div className="mu-lib-choices">
          <FailureActions spot={{ pack, ...(entry !== undefined && { entry }) }} error={error} job={job} />
        </div>
      )}
    </li>
  );
}

/** From where a download comes. */
function hostOf(address: string | undefined): string | null {
  // The URL constructor throws on a malformed address, so it is tested first. A null or empty
  // result is later filtered out of the facts.
  const host = address && URL.canParse(address) ? new URL(address).hostname : null;
  return host && tx('来自 {host}', { host });
}

/** An install that an agent proposes: nothing happens before the user agrees. */
function AgentRequestCard({ request }: { request: InstrumentBrowser['requests'][number] }) {
  const { id, note, plans, repair = false } = request;
  const { pack } = request.request;
  const known = useInstrumentBrowser(({ packs }) => packs[pack]);
  // The size covers all plans, while name, rights and host come from the first one. Missing plans
  // add up to 0, which hides the size.
  const bytes = (plans ?? []).reduce((sum, plan) => sum + plan.downloadBytes, 0);
  const plan = plans?.[0];
  // A blocked plan puts InstallButton in place of the confirm button. The pack must be in the
  // store for that, because InstallButton renders nothing for a pack it cannot find there.
  const blocked = plans?.some((one) => one.blocked) && known;
  const facts = [bytes > 0 && sizeText(bytes), hostOf(plan?.downloads[0]?.urls?.[0])].filter(Boolean).join(' · ');
  return (
    <li className="mu-lib-card" data-request={id} data-pack={pack}>
      <span className="mu-lib-name">{plan ? translated(plan.name) : (known?.name ?? pack)}</span>
      <div className="mu-lib-facts">
        <Rights
          tier={plan?.tier ?? known?.tier ?? null}
          license={plan?.license ?? known?.license ?? ''}
          restrictions={plan?.terms?.restrictions ?? known?.restrictions}
        />
        <span>{facts}</span>
      </div>
      <p title={note}>{note}</p>
      <div className="mu-lib-choices">
        <button type="button" className="btn s" onClick={() => void rejectAgentRequest(id)}>
          {tx('不装')}
        </button>
        {blocked ? (
          <InstallButton spot={{ pack }} />
        ) : (
          <button type="button" className="btn p" onClick={() => void confirmAgentRequest(id)}>
            {repair ? tx('修复') : tx('安装')}
          </button>
        )}
      </div>
    </li>
  );
}

export function InstallQueue() {
  const jobs = useInstrumentBrowser((state) => state.jobs);
  const requests = useInstrumentBrowser((state) => state.requests);
  // Object.values returns a new array, so sorting in place leaves the store alone.
  const all = Object.values(jobs).sort((a, b) => a.id - b.id);
  const canClear = all.some(hasEnded);
  return (
    <>
      <ul className="mu-lib-queue" aria-label={tx('安装队列')}>
        {requests.length > 0 && <li className="mu-lib-heading">{tx('待确认')}</li>}
        {requests.map((request) => (
          <AgentRequestCard key={request.id} request={request} />
        ))}
        {all.map((job) => (
          <JobRow key={job.id} job={job} />
        ))}
        {all.length + requests.length === 0 && <li className="mu-hint">{tx('没有在安装的乐器')}</li>}
      </ul>
      {canClear && (
        <button type="button" className="mu-lib-add" onClick={() => void clearFinishedJobs()}>
          {tx('清除已完成')}
        </button>
      )}
    </>
  );
}
