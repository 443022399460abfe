import { tx } from '@lumivane/core/i18n';
import { sizeText } from '../../frame/updates/index.ts';
import { type Spot, useInstrumentBrowser } from './browser.ts';
import { libraryErrorText } from './errors.ts';
import { installPack, showFailure } from './install.ts';
import { installCellState } from './install-cell.ts';
import type { Instrument } from './protocol.ts';

interface InstallButtonProps {
  spot: Spot;
  /** One of several in the pack. */
  instrument?: Instrument;
  /** With its size on it. */
  large?: boolean;
}

/** What can be had only by downloading: the way to it, or how far it is. Nothing for what is there. */
export function InstallButton({ spot, instrument, large = false }: InstallButtonProps) {
  const pack = useInstrumentBrowser(({ packs }) => packs[spot.pack]);
  const job = useInstrumentBrowser(({ jobs, jobByPack }) => jobs[jobByPack[spot.pack]]);
  const isAbout = !job?.instruments || spot.entry === undefined || job.instruments.includes(spot.entry);
  const cell = pack && installCellState(pack, isAbout ? job : undefined, instrument);
  if (!cell) return null;
  const { state, progress, error } = cell;
  if (state === 'installed' || state === 'mounted') return null;
  const isUnderWay = state === 'queued' || state === 'installing' || state === 'downloading' || state === 'paused';
  if (large && isUnderWay) return null;
  if (isUnderWay)
    return <progress className="mu-lib-progress" data-state={state} value={progress} aria-label={tx('安装中')} />;
  const label = {
    available: tx('安装'),
    partial: tx('安装'),
    update: tx('更新'),
    failed: tx('没有装成'),
    manual: tx('打开下载页'),
    unavailable: tx('暂不可装'),
  }[state];
  // An update or the rest of a pack may be much smaller than all of it.
  const isWhole = state === 'available' || state === 'manual';
  const bytes = instrument && pack.instrumentCount > 1 ? instrument.size : pack.downloadSize;
  const withSize = isWhole && bytes > 0 ? `${label} · ${sizeText(bytes)}` : label;
  return (
    <button
      type="button"
      className={large ? 'btn p' : 'mu-lib-install'}
      data-state={state}
      title={error ? libraryErrorText(error) : withSize}
      disabled={state === 'unavailable'}
      tabIndex={large ? undefined : -1}
      onPointerDown={(event) => event.stopPropagation()}
      onDoubleClick={(event) => event.stopPropagation()}
      onClick={(event) => {
        event.stopPropagation();
        if (state === 'failed' && error) showFailure(spot, error);
        else void installPack(spot);
      }}
    >
      {large ? withSize : label}
    </button>
  );
}
