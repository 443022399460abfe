/*
 * Draws one download as a row with a note line, two buttons, a progress bar and any failure. Each
 * button passes the promise of a service call to `run`, and its effect shows once the parent hands
 * down a new `job`. The only state kept here is the error of the last button press, which takes
 * the place of the job's own error until the next press.
 */
import type { DownloadJob } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { useState } from 'react';
import { cleanErrorText } from '../../frame/app/index.ts';
import { Row } from '../../kit/controls/index.ts';
import { bytesText, Failure, factLine } from './facts.tsx';
import type { LocalService } from './service.ts';

export function DownloadRow({ local, job }: { local: LocalService; job: DownloadJob }) {
  const { id, title, state, bytes, totalBytes, speed } = job;
  const [failure, setFailure] = useState('');
  // A failed job is offered the same way on as a paused one: resume.
  const stands = state === 'paused' || state === 'error';

  function run(action: Promise<void>): void {
    setFailure('');
    action.catch((error) => setFailure(cleanErrorText(error)));
  }

  // Rounded up: 600 MB left at 2 MB/s is 300 seconds and reads 5 minutes, while 61 seconds read 2.
  // With no speed there is no estimate.
  const minutes = speed && Math.ceil((totalBytes - bytes) / speed / 60);
  const note = factLine(
    state === 'queued' && tx('等待下载'),
    state === 'paused' && tx('已暂停'),
    `${bytesText(bytes)} / ${bytesText(totalBytes)}`,
    speed && `${bytesText(speed)}/s`,
    minutes && tx('还要约 {n} 分钟', { n: minutes }),
  );
  return (
    <div className="local-row">
      <Row label={title} note={note}>
        <span className="local-controls">
          <button type="button" className="btn s" onClick={() => run(stands ? local.resume(id) : local.pause(id))}>
            {stands ? tx('继续') : tx('暂停')}
          </button>
          <button type="button" className="btn s" onClick={() => run(local.cancel(id))}>
            {tx('取消')}
          </button>
        </span>
      </Row>
      <progress
        className={stands ? 'local-bar still' : 'local-bar'}
        aria-label={title}
        max={totalBytes}
        value={bytes}
      />
      <Failure text={failure || job.error} />
    </div>
  );
}
