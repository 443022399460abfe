/*
 * Shows a failed save with ways to rescue the words, and keeps the platform told whether this
 * window still holds any. The reason comes from useCutOff first, else from an entry in the
 * useUnsaved store. One effect reports changes in unsaved words, guards and typing, and answers
 * the save-all command: it leaves the field, saves, then asks the guards. If saving fails, a
 * dialog asks about closing, and its answer goes straight to the platform.
 */
import { tx } from '@lumivane/core/i18n';
import { TriangleAlert } from 'lucide-react';
import { useEffect, useState } from 'react';
import { ConfirmDialog, copyText } from '../../../kit/controls/index.ts';
import { useCutOff } from '../../../kit/platform/index.ts';
import { useAppStore } from '../app-store.ts';
import { useMayDo } from '../device-right.ts';
import { exporting, saveBytes } from '../save-bytes.ts';
import {
  dropHomeless,
  followTyping,
  guardsLetGo,
  leaveField,
  saveAll,
  unsavedFiles,
  unsavedText,
  useGuards,
  useIsTyping,
  useUnsaved,
} from './unsaved.ts';
import { discardUnwritten } from './unwritten.ts';

/** Says for as long as it lasts that words could not be saved, and asks before the window closes over them. */
export function UnsavedNotice() {
  const platform = useAppStore((app) => app.platform);
  const showToast = useAppStore((app) => app.showToast);
  const failure = useUnsaved((all) => [...all.values()].find(({ failure }) => failure)?.failure);
  // Entries without a failure don't count here, so this is also true when nothing has failed; the
  // advice below therefore checks that the reason is the failure itself.
  const isHomeless = useUnsaved((all) => [...all.values()].every((words) => !words.failure || words.isHomeless?.()));
  const reason = useCutOff(platform) ?? failure;
  const [asking, setAsking] = useState(false);
  const [discarding, setDiscarding] = useState(false);
  const mayWrite = useMayDo('operate');

  useEffect(() => {
    let isReported = false;
    const report = () => {
      const { size } = useUnsaved.getState();
      const holdsWords = size > 0 || useGuards.getState().size > 0 || useIsTyping.getState();
      // Only a change is reported: two new entries in a row send true once, and false follows when
      // words, guards and typing are all gone.
      if (holdsWords !== isReported) platform?.reportUnsaved?.(holdsWords);
      isReported = holdsWords;
      // A retry may succeed while the dialog is open, and then there is nothing left to ask about.
      if (size === 0) setAsking(false);
    };
    report();
    const stops = [
      useUnsaved.subscribe(report),
      useGuards.subscribe(report),
      useIsTyping.subscribe(report),
      followTyping(),
      platform?.onMenu?.(async (command) => {
        if (command !== 'save-all') return;
        // Must come before saving, since the focused field may hold text that has no entry yet.
        leaveField();
        // With nothing left, the report lets the window go.
        const isSaved = await saveAll();
        setAsking(!isSaved);
        // After a refusal the guards are still there, so the report sees no change and stays
        // silent; the platform has to be told here.
        if (isSaved && !(await guardsLetGo())) platform.reportUnsaved?.(true);
      }),
    ];
    return () => {
      for (const stop of stops) stop?.();
    };
  }, [platform]);

  // As a boolean it lets the effect run once for each time of asking, not again whenever the
  // wording of the reason changes.
  const isAsked = asking && reason !== undefined;
  useEffect(() => {
    if (isAsked) platform?.reportUnsaved?.('asking');
  }, [platform, isAsked]);

  if (!reason) return null;
  // A song, for instance, is nothing to copy.
  const hasText = unsavedText() !== '';
  const files = unsavedFiles();
  const isOver = platform?.viaRemote?.isOver() === true;
  const hope = hasText ? tx('写下的文字都还留着，一能保存就会保存。') : tx('改动都还留着，一能保存就会保存。');
  const advice = isHomeless && reason === failure ? tx('复制后可以贴到别处，这条提示也会消失。') : hope;
  // With an empty reason it gives the bare prefix, which keeps a reason that already starts with
  // it from getting it twice.
  const notSaved = (reason: string) => tx('没能保存：{reason}', { reason });
  const copy = async () => {
    const isCopied = await copyText(unsavedText());
    showToast(isCopied ? tx('已复制') : tx('复制失败'));
    // Only after a successful copy, because this removes the failed words that have no place left;
    // others stay and are retried.
    if (isCopied) dropHomeless();
  };
  // One file after the other, each built only when its turn comes. A rejection ends the loop, and
  // `exporting` shows why.
  const keepFiles = async () => {
    for (const file of files) {
      const { name, bytes } = file();
      await saveBytes(name, bytes);
    }
  };
  return (
    <>
      <div className="unsaved-notice" role="alert">
        <TriangleAlert size={16} aria-hidden />
        <div>
          <strong>{reason.startsWith(notSaved('')) ? reason : notSaved(reason)}</strong>
          <br />
          {isOver ? tx('没保存的内容只在这个页面里，刷新之前先留一份。') : advice}
        </div>
        {hasText && (
          <button type="button" className="btn s" onClick={() => void copy()}>
            {tx('复制文字')}
          </button>
        )}
        {files.length > 0 && (
          <button type="button" className="btn s" onClick={() => void exporting(keepFiles)}>
            {tx('存成文件')}
          </button>
        )}
        {!mayWrite && !isOver && (
          <button type="button" className="btn s" onClick={() => setDiscarding(true)}>
            {tx('丢弃')}
          </button>
        )}
        {!isOver && (
          <button type="button" className="btn s" onClick={() => void saveAll()}>
            {tx('重试')}
          </button>
        )}
      </div>
      {discarding && (
        <ConfirmDialog
          title={tx('丢弃没保存的内容？')}
          message={tx('这台设备只能看，所以它们保存不了。页面会重新载入。')}
          ok={tx('丢弃')}
          danger
          onDone={(discard) => {
            setDiscarding(false);
            if (discard) discardUnwritten();
          }}
        />
      )}
      {asking && (
        <ConfirmDialog
          title={hasText ? tx('还有文字没能保存') : tx('还有改动没能保存')}
          message={`${reason}\n${hasText ? tx('现在关闭，没保存的文字就没有了。') : tx('现在关闭，没保存的改动就没有了。')}`}
          ok={tx('仍然关闭')}
          danger
          cancelFirst
          onDone={(close) => {
            setAsking(false);
            platform?.reportUnsaved?.(!close);
          }}
        />
      )}
    </>
  );
}
