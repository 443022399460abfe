import { tx } from '@lumivane/core/i18n';
import { type Spot, useInstrumentBrowser } from './browser.ts';
import { libraryErrorText } from './errors.ts';
import { installPack } from './install.ts';
import { installCellState } from './install-cell.ts';
import type { Instrument } from './protocol.ts';

/** What can be had only by downloading: the way to it, or how far it is. Nothing for what is there. */
export function InstallButton({ spot, instrument }: { spot: Spot; instrument?: Instrument }) {
  const pack = useInstrumentBrowser(({ packs }) => packs[spot.pack]);
  const job = useInstrumentBrowser(({ jobs, jobByPack }) => jobs[jobByPack[spot.pack]]);
  const isAbout = !job?.instruments || spot.entry === undefined || job.instruments.includes(spot.entry);
  const cell = pack && installCellState(pack, isAbout ? job : undefined, instrument);
  if (!cell) return null;
  const { state, progress, error } = cell;
  if (state === 'installed' || state === 'mounted') return null;
  if (state === 'queued' || state === 'installing' || state === 'downloading' || state === 'paused')
    return <progress className="mu-lib-progress" value={progress} aria-label={tx('安装中')} />;
  const label = {
    available: tx('安装'),
    partial: tx('安装'),
    update: tx('更新'),
    failed: tx('重试'),
    manual: tx('打开下载页'),
    unavailable: tx('暂不可装'),
  }[state];
  return (
    <button
      type="button"
      className="mu-lib-install"
      title={error && libraryErrorText(error)}
      disabled={state === 'unavailable'}
      tabIndex={-1}
      onPointerDown={(event) => event.stopPropagation()}
      onDoubleClick={(event) => event.stopPropagation()}
      onClick={(event) => {
        event.stopPropagation();
        void installPack(spot);
      }}
    >
      {label}
    </button>
  );
}
