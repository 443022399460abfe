import { tx } from '@lumivane/core/i18n';
import { Pause, Play, X } from 'lucide-react';
import { sizeText } from '../../frame/updates/index.ts';
import { IconButton } from '../../kit/controls/index.ts';
import { type InstrumentBrowser, useInstrumentBrowser } from './browser.ts';
import { libraryErrorText } from './errors.ts';
import { clearFinishedJobs, confirmAgentRequest, rejectAgentRequest, steerJob } from './install.ts';
import { type LibraryJob, textOf } from './protocol.ts';

const STATES: Record<LibraryJob['state'], () => string> = {
  queued: () => tx('排队中'),
  downloading: () => tx('下载中'),
  paused: () => tx('已暂停'),
  installing: () => tx('安装中'),
  failed: () => tx('没有装成'),
  done: () => tx('已安装'),
  canceled: () => tx('已取消'),
};

function JobRow({ job }: { job: LibraryJob }) {
  const { id, pack, state, progress, error } = job;
  const name = useInstrumentBrowser(({ packs }) => packs[pack]?.name ?? pack);
  const { bytesDone, bytesTotal } = progress;
  const canPause = state === 'queued' || state === 'downloading';
  const canResume = state === 'paused' || state === 'failed';
  return (
    <li className="mu-lib-card" data-job={state}>
      <span className="mu-lib-name">{name}</span>
      {canPause && (
        <IconButton label={tx('暂停')} onClick={() => void steerJob('pause', id)}>
          <Pause size={13} aria-hidden />
        </IconButton>
      )}
      {canResume && (
        <IconButton label={state === 'failed' ? tx('重试') : tx('继续')} onClick={() => void steerJob('resume', id)}>
          <Play size={13} aria-hidden />
        </IconButton>
      )}
      {state !== 'done' && state !== 'canceled' && (
        <IconButton label={tx('取消')} onClick={() => void steerJob('cancel', id)}>
          <X size={13} aria-hidden />
        </IconButton>
      )}
      <div className="mu-lib-choices">
        {state === 'downloading' && <progress value={bytesDone} max={bytesTotal || 1} aria-label={tx('进度')} />}
        <span className="mu-lib-note">
          {error ? libraryErrorText(error) : STATES[state]()}
          {state === 'downloading' && ` · ${sizeText(bytesDone)} / ${sizeText(bytesTotal)}`}
        </span>
      </div>
    </li>
  );
}

/** An install that an agent proposes: nothing happens before the user agrees. */
function AgentRequestCard({ request }: { request: InstrumentBrowser['requests'][number] }) {
  const { id, note, plans } = request;
  const { pack } = request.request;
  const known = useInstrumentBrowser(({ packs }) => packs[pack]);
  const bytes = (plans ?? []).reduce((sum, plan) => sum + plan.downloadBytes, 0);
  const license = plans?.[0]?.license ?? known?.license;
  const facts = [license, bytes > 0 && sizeText(bytes)].filter(Boolean).join(' · ');
  return (
    <li className="mu-lib-card" data-request={id} data-pack={pack}>
      <span className="mu-lib-name">{plans?.[0] ? textOf(plans[0].name) : (known?.name ?? pack)}</span>
      <span className="mu-lib-note">{facts}</span>
      <p title={note}>{note}</p>
      <div className="mu-lib-choices">
        <button type="button" className="btn s" onClick={() => void rejectAgentRequest(id)}>
          {tx('不装')}
        </button>
        <button type="button" className="btn p" onClick={() => void confirmAgentRequest(id)}>
          {tx('安装')}
        </button>
      </div>
    </li>
  );
}

export function InstallQueue() {
  const jobs = useInstrumentBrowser((state) => state.jobs);
  const requests = useInstrumentBrowser((state) => state.requests);
  const all = Object.values(jobs).sort((a, b) => a.id - b.id);
  const canClear = all.some(({ state }) => state === 'done' || state === 'canceled');
  return (
    <>
      <ul className="mu-lib-queue" aria-label={tx('安装队列')}>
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
