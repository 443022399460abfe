import { tx } from '@lumivane/core/i18n';
import type { LibraryInstrument } from '@lumivane/core/music';
import { sizeText } from '../../frame/updates/index.ts';
import { jobAt, type Spot, useInstrumentBrowser } from './browser.ts';
import { libraryErrorText, mayRetry } from './errors.ts';
import { installPack, showFailure, steerJob } from './install.ts';
import { installCellState } from './install-cell.ts';
import { toggleExpanded } from './keys.ts';

const UNDER_WAY = new Set(['queued', 'installing', 'downloading', 'paused']);

interface InstallButtonProps {
  spot: Spot;
  /** One of several in the pack. */
  instrument?: LibraryInstrument;
  /** With its size on it. */
  large?: boolean;
}

/** What can be had only by downloading: the way to it, or how far it is. Nothing for what is there. */
export function InstallButton({ spot, instrument, large = false }: InstallButtonProps) {
  const pack = useInstrumentBrowser(({ packs }) => packs[spot.pack]);
  const job = useInstrumentBrowser((browser) => jobAt(browser, spot));
  const cell = pack && installCellState(pack, job, instrument);
  if (!cell) return null;
  const { state, progress, error } = cell;
  if (state === 'installed' || state === 'mounted') return null;
  if (large && job && UNDER_WAY.has(state)) return null;
  if (state === 'queued' || state === 'installing' || state === 'downloading')
    return (
      <progress
        className="mu-lib-progress"
        data-state={state}
        value={progress}
        aria-label={tx('安装中')}
        title={progress === undefined ? tx('安装中') : `${tx('下载中')} ${Math.floor(100 * progress)} %`}
      />
    );
  const label = {
    available: tx('安装⟨音源包⟩'),
    partial: tx('安装⟨音源包⟩'),
    update: tx('更新'),
    failed: error && !mayRetry(error) ? tx('处理…') : tx('重试'),
    paused: tx('继续'),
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
        if (job && (state === 'paused' || (state === 'failed' && error && mayRetry(error))))
          void steerJob('resume', job.id);
        else if (state === 'failed' && error) showFailure(spot, error);
        else {
          // Each of its instruments is then offered for the song.
          toggleExpanded(spot.pack, true);
          void installPack(spot);
        }
      }}
    >
      {large ? withSize : label}
    </button>
  );
}
