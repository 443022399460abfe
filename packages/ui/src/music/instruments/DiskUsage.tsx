/*
 * Breaks down the space the library takes and offers to free the parts that can go. The figures
 * come in through usage, and the buttons hand the work to changeStorage. Deleting partial
 * downloads asks first, since stopped installs then start over; cleaning up and emptying the
 * preview cache run at once.
 */
import { tx } from '@lumivane/core/i18n';
import type { LibraryUsage } from '@lumivane/core/music';
import { useState } from 'react';
import { sizeText } from '../../frame/updates/index.ts';
import { ConfirmDialog, Row, Section } from '../../kit/controls/index.ts';
import { useInstrumentBrowser } from './browser.ts';
import { changeStorage, reclaimableIn } from './storage.ts';

/**
 * Jobs in these states may still need their partial files, so a single one of them, whatever its
 * pack, blocks the deletion.
 */
const BUSY = new Set(['queued', 'downloading', 'installing']);

/** What the library takes up, and what of it can go. */
export function DiskUsage({ usage }: { usage: LibraryUsage }) {
  const isBusy = useInstrumentBrowser(({ jobs }) => Object.values(jobs).some(({ state }) => BUSY.has(state)));
  const [isAsking, setAsking] = useState(false);
  const { locations, totalBytes, previewsBytes } = usage;
  // Adds up the partial downloads of all locations: 300 bytes in one and 200 in another give 500.
  // At 0 the row is left out.
  const partial = locations.reduce((sum, { downloadsBytes }) => sum + downloadsBytes, 0);
  const reclaimable = reclaimableIn(usage);
  return (
    <Section title={tx('占用空间')}>
      <Row label={tx('乐器包')}>
        <span className="mu-lib-value">{sizeText(totalBytes)}</span>
      </Row>
      {partial > 0 && (
        <Row label={tx('未下完的下载')} note={isBusy ? tx('有下载在进行，等它结束') : sizeText(partial)}>
          <button type="button" className="btn s" disabled={isBusy} onClick={() => setAsking(true)}>
            {tx('删除')}
          </button>
        </Row>
      )}
      {reclaimable > 0 && (
        <Row label={tx('可清理的空间')} note={sizeText(reclaimable)}>
          <button type="button" className="btn s" onClick={() => void changeStorage('clean', { downloads: false })}>
            {tx('清理')}
          </button>
        </Row>
      )}
      <Row label={tx('试听缓存')} note={sizeText(previewsBytes)}>
        <button
          type="button"
          className="btn s"
          disabled={previewsBytes === 0}
          onClick={() => void changeStorage('clearPreviews')}
        >
          {tx('清空')}
        </button>
      </Row>
      {isAsking && (
        <ConfirmDialog
          title={tx('删除未下完的下载？')}
          message={tx('停着的安装要从头下载，共 {n}。', { n: sizeText(partial) })}
          ok={tx('删除')}
          danger
          onDone={(confirmed) => {
            // The question closes on either answer, and just a confirmed one deletes. The flag
            // downloads: true is what sets this apart from the ordinary clean-up above.
            setAsking(false);
            if (confirmed) void changeStorage('clean', { downloads: true });
          }}
        />
      )}
    </Section>
  );
}
