/*
 * Shows the running version in the settings, a status line below it, and a button that either
 * checks for an update or installs the one found. It reads the same store as the banner, so both
 * follow one check or download. Unlike the banner, it also offers a version that the user has
 * skipped.
 */
import { tx } from '@lumivane/core/i18n';
import { LoaderCircle } from 'lucide-react';
import { BUILD, parseBuild } from '../../kit/boot/index.ts';
import { Row, Section } from '../../kit/controls/index.ts';
import { installedText } from './installed-text.ts';
import { LooksRows } from './LooksRows.tsx';
import { sizeText } from './size-text.ts';
import { UpdateNotes } from './UpdateNotes.tsx';
import { checkForUpdate, installUpdate, openDownloadPage, useUpdateStore } from './update-store.ts';

/**
 * A build text that can't be parsed is shown as it is.
 */
const version = parseBuild(BUILD)?.version.join('.') ?? BUILD;

/**
 * Turns the store into one line of text. The phase goes before `info`, so a running step or an
 * error hides what the last check found.
 */
function useStatus(): string {
  const { info, phase, got, total, error } = useUpdateStore();
  if (phase === 'checking') return tx('正在检查…');
  // An unknown total falls back to the size from the check, and then to 0.
  if (phase === 'downloading')
    return tx('正在下载 {got} / {total}', { got: sizeText(got), total: sizeText(total || info?.size || 0) });
  if (phase === 'installing') return tx('正在安装，马上重新打开…');
  if (phase === 'error') return error ?? '';
  // Nothing has been checked yet, which must not read as being up to date.
  if (!info) return '';
  if (!info.newer) return tx('已是最新版本');
  if (info.installed) return installedText(info);
  const found = tx('有新版本 {v}', { v: info.name || info.latest });
  // The size is left out when it is missing or 0.
  return info.size ? `${found} · ${sizeText(info.size)}` : found;
}

/** The application's version in the settings, and what can be done about it. */
export function UpdateSection() {
  const { info, phase, got, total } = useUpdateStore();
  const status = useStatus();
  const runs = phase === 'downloading' || phase === 'installing';
  // Holds after an error too, so the install button stays for another try. It also holds during a
  // new check, because `info` is kept until the answer arrives.
  const isOffered = info?.newer && !runs;
  return (
    <Section note={isOffered && info.notes ? <UpdateNotes {...info} /> : undefined}>
      <Row label={tx('版本 {v}', { v: version })} note={<span role="status">{status}</span>}>
        {isOffered ? (
          <div className="update-buttons">
            {phase === 'error' && info.canInstall && !info.installed && (
              <button type="button" className="btn s" onClick={() => void openDownloadPage()}>
                {tx('去官网下载')}
              </button>
            )}
            <button type="button" className="btn p" onClick={() => void installUpdate()}>
              {info.canInstall ? tx('更新并重新打开') : tx('去官网下载')}
            </button>
          </div>
        ) : (
          <button
            type="button"
            className="btn s"
            aria-label={tx('检查更新')}
            disabled={runs || phase === 'checking'}
            onClick={() => void checkForUpdate(true)}
          >
            {runs || phase === 'checking' ? <LoaderCircle className="spin" size={15} aria-hidden /> : tx('检查更新')}
          </button>
        )}
      </Row>
      {runs && total > 0 && <progress className="update-progress" max={total} value={Math.min(got, total)} />}
      <LooksRows />
    </Section>
  );
}
