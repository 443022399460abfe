/*
 * Shows the update store's state as one line of text with the buttons that fit it. The phase and
 * `info` decide both, and clicks go back to the store's actions, whose changes render the banner
 * again.
 */
import { percentText, tx } from '@lumivane/core/i18n';
import { ArrowUpCircle, X } from 'lucide-react';
import { IconButton } from '../../kit/controls/index.ts';
import { installedText } from './installed-text.ts';
import { UpdateNotes } from './UpdateNotes.tsx';
import { installUpdate, openDownloadPage, skipUpdate, useUpdateStore } from './update-store.ts';

/** Floats over the page while there is a new version to tell of, or one is on its way. */
export function UpdateBanner() {
  const { info, phase, got, total, error, banner } = useUpdateStore();
  const runs = phase === 'downloading' || phase === 'installing';
  // `installUpdate` clears `banner` when it starts, so `runs` alone keeps this in view during the
  // work. After a failure the earlier `banner` value returns, so an update started while the
  // banner was hidden reports its error only in the settings.
  if (!info?.newer || !(banner || runs)) return null;

  const failed = phase === 'error';
  const text = () => {
    if (phase === 'installing') return tx('正在安装…');
    // 50 of 200 bytes gives 25. With a total of 0 the divisor is 1, so the start shows 0 and not
    // NaN.
    if (phase === 'downloading') return percentText(Math.round((got / (total || 1)) * 100));
    if (failed) return error;
    return info.installed ? installedText(info) : tx('新版本 {v}', { v: info.latest });
  };
  const action = () => {
    // Comes first, because `installUpdate` only opens the download page in this case, whatever
    // else holds.
    if (!info.canInstall) return tx('下载');
    if (info.installed) return tx('重新打开');
    return failed ? tx('重试') : tx('更新');
  };
  return (
    <div className="update-banner" role="status">
      <ArrowUpCircle size={17} aria-hidden />
      <span className="update-text">{text()}</span>
      {!runs && (
        <>
          {failed && info.canInstall && !info.installed && (
            <button type="button" className="btn s" onClick={() => void openDownloadPage()}>
              {tx('去官网下载')}
            </button>
          )}
          <button type="button" className="btn p" onClick={() => void installUpdate()}>
            {action()}
          </button>
          <IconButton label={tx('这个版本不再提示')} onClick={skipUpdate}>
            <X size={15} aria-hidden />
          </IconButton>
          {info.commit && <UpdateNotes {...info} />}
        </>
      )}
    </div>
  );
}
