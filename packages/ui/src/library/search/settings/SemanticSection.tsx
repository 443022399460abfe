/*
 * Shows and changes the state of searching by meaning: its switch, the model's download, the
 * picture option, the index and the files that couldn't be read. Everything is drawn from one
 * status, which the hook delivers and which each request made here fetches anew once it succeeds.
 * The component reads platform.semantic without a check, so it may be rendered only where that
 * exists.
 */
import '../search.css';
import type { SemStatus } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { baseName } from '@lumivane/core/library';
import { useEffect, useState } from 'react';
import { cleanErrorText, useAppStore } from '../../../frame/app/index.ts';
import { sizeText } from '../../../frame/updates/index.ts';
import { ConfirmDialog, Row, Section, SwitchRow } from '../../../kit/controls/index.ts';
import { setName } from '../hits.ts';
import { useSemanticStatus } from '../use-status.ts';

/**
 * The order decides: an installed model comes first, then a running download, then the remains of
 * an interrupted one. The amount done is taken from the download while it runs, and from the disk
 * otherwise.
 */
function modelState({ installed, download, onDisk, size }: SemStatus): string {
  if (installed) return tx('已下载，占 {size}', { size: sizeText(size) });
  const parts = { done: sizeText(download?.done ?? onDisk), size: sizeText(size) };
  if (download) return tx('正在下载模型：{done} / {size}', parts);
  return onDisk > 0 ? tx('下载了 {done}，共 {size}', parts) : tx('还没下载，共 {size}', parts);
}

function indexState({ indexing, chunks, vectors, enabled }: SemStatus): string {
  if (!indexing) {
    return enabled ? tx('{chunks} 段内容，{vectors} 个向量', { chunks, vectors }) : tx('{chunks} 段内容', { chunks });
  }
  // A missing eta counts as 0. Minutes are rounded up, so an eta of 61 is shown as 2.
  const { done, total, phase, eta = 0 } = indexing;
  const counts = { set: setName(indexing.set), done, total };
  if (phase === 'text') return tx('正在索引「{set}」的文字：{done} / {total}', counts);
  return tx('正在索引「{set}」的图片：{done} / {total}，大约还要 {minutes} 分钟', {
    ...counts,
    minutes: Math.ceil(eta / 60),
  });
}

/** The model for searching by meaning, and the state of the index. */
export default function SemanticSection() {
  const semantic = useAppStore((app) => app.platform!.semantic!);
  const showToast = useAppStore((app) => app.showToast);
  const [status, setStatus] = useSemanticStatus();
  const [removing, setRemoving] = useState(false);
  // Sent when the section appears; a failure is dropped without a toast, since nothing here waits
  // for the result.
  useEffect(() => void semantic.warm().catch(() => {}), [semantic]);
  // Stands after the hooks, since React needs the same hooks to run in each render.
  if (!status) return null;

  // A failure of the request or of the status call after it ends in the toast, and the status
  // shown before stays.
  const ask = (request: Promise<unknown>) =>
    void request.then(() => semantic.status()).then(setStatus, (error) => showToast(cleanErrorText(error)));
  const button = (label: string, act: () => void) => (
    <button type="button" className="btn s" onClick={act}>
      {label}
    </button>
  );
  // The model's row appears on a supported computer while searching by meaning is on or something
  // is on disk, so a model can still be deleted after switching off. A running download offers
  // only the pause; an interrupted one offers both going on and deleting, as long as the feature
  // is on.
  const { enabled, supported, installed, images, download, indexing, onDisk, size, error, unreadable } = status;
  return (
    <>
      <Section
        title={tx('按意思搜')}
        note={tx('不打开也能按关键词搜。打开后会下载一个 {size} 的模型，在这台电脑上运行，笔记不会发到别处。', {
          size: sizeText(size),
        })}
      >
        <SwitchRow
          label={tx('按意思搜，并列出相近的卡片')}
          note={supported ? undefined : tx('这台电脑的系统暂不支持')}
          checked={enabled}
          onChange={(on) => ask(semantic.enable(on))}
        />
        {supported && (enabled || onDisk > 0) && (
          <Row label={tx('搜索用的模型')} note={modelState(status)}>
            {download && button(tx('暂停'), () => ask(semantic.cancel()))}
            {enabled && !installed && !download && button(tx('下载'), () => ask(semantic.download()))}
            {onDisk > 0 && !download && button(tx('删除模型'), () => setRemoving(true))}
          </Row>
        )}
        {download && (
          <progress className="search-progress" aria-label={tx('下载')} max={download.total} value={download.done} />
        )}
        {enabled && (
          <SwitchRow
            label={tx('也按图搜')}
            note={tx('扫描页、有插图的页和卡片里的图片。建索引会慢很多。')}
            checked={images}
            onChange={(on) => ask(semantic.images(on))}
          />
        )}
        {error && (
          <p className="search-error" role="alert">
            {cleanErrorText(error)}
          </p>
        )}
      </Section>
      <Section title={tx('搜索索引')} note={tx('索引只是从书库算出来的，删掉也不会丢任何内容。')}>
        <Row label={indexState(status)}>{!indexing && button(tx('重新索引'), () => ask(semantic.reindex()))}</Row>
        {indexing && (
          <progress
            className="search-progress"
            aria-label={tx('搜索索引')}
            max={indexing.total}
            value={indexing.done}
          />
        )}
        {unreadable.map(({ path, reason }) => (
          <Row
            key={path}
            label={`${setName(path.split('/')[0]!)} · ${baseName(path)}`}
            note={tx('读不了，所以搜不到里面的内容：{reason}', { reason })}
          />
        ))}
      </Section>
      {removing && (
        <ConfirmDialog
          title={tx('删除模型')}
          message={tx('删除后只能按关键词搜。书库里的索引会保留，重新下载模型后接着用。')}
          ok={tx('删除')}
          danger
          onDone={(confirmed) => {
            // Closes the dialog whichever way it was answered.
            setRemoving(false);
            // The feature is switched off first, and remove runs only if that succeeded, so a
            // failure there leaves the model in place. As both are one request to ask, the status
            // is fetched after the removal.
            if (confirmed) ask(semantic.enable(false).then(() => semantic.remove()));
          }}
        />
      )}
    </>
  );
}
