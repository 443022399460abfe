/*
 * Offers to install the Linux environment and shows a progress bar once there is progress to show.
 * Everything drawn comes from `useLinuxEnv`, which the calls on mounting and on the button are
 * there to fill.
 */
import { tx } from '@lumivane/core/i18n';
import { useEffect } from 'react';
import { installLinuxEnv, readLinuxStatus, useLinuxEnv } from './linux-env.ts';

/**
 * A stage without a label of its own is shown as installing.
 */
const stageLabel = (stage: string) =>
  ({ download: tx('正在下载…'), extract: tx('正在解开…') })[stage] ?? tx('正在安装…');

/** Offers to install what this phone's own conversations run commands in. */
export function LinuxEnvBanner() {
  const { status, progress, error } = useLinuxEnv();
  // `void` keeps the promise from being returned, as React would take it for a cleanup function.
  useEffect(() => void readLinuxStatus(), []);
  if (!status || (status.installed && !status.installing)) return null;
  if (!progress)
    return (
      <div className="linux-env">
        <div>
          <strong>{tx('运行命令要先装 Linux 环境')}</strong>
          <p>{error || tx('一个精简的 Ubuntu，装在 app 自己的存储里，约 30 MB 下载。读写文件不用装。')}</p>
        </div>
        <button type="button" className="btn p" disabled={status.installing} onClick={() => void installLinuxEnv()}>
          {tx('安装')}
        </button>
      </div>
    );
  const { stage, done, total } = progress;
  // Without a value the bar runs without an end in sight, as for `extract`. Otherwise 15 of 60
  // gives 0.25, and a total of 0 gives 0 instead of a division by zero.
  const share = stage === 'extract' ? undefined : total > 0 ? done / total : 0;
  return (
    <div className="linux-env">
      <span>{stageLabel(stage)}</span>
      <progress {...(share !== undefined && { value: share })} />
    </div>
  );
}
