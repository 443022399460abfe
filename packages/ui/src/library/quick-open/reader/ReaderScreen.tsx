import { joinPath } from '@lumivane/core/library';
import { useEffect } from 'react';
import { installUndoKeys, openLibrary, saveAll, Toast, UnsavedNotice, useAppStore } from '../../../frame/app/index.ts';
import { ActionSheet } from '../../../kit/controls/index.ts';
import { MediaPlayer } from '../../media/index.ts';
import { SourceView } from '../../source-view/index.ts';
import { saveBeforeClosing } from '../closing.ts';
import type { QuickScreenProps } from '../screens.ts';
import { QUICK_SET, QuickFileFS, type QuickWrites } from './quick-file-fs.ts';
import { quickPlatform } from './quick-platform.ts';

/** The library's reader for the file's kind, over a library that holds nothing else. */
export default function ReaderScreen({ platform, quickMd, id, file }: QuickScreenProps) {
  const source = useAppStore((app) => app.vault?.sets.get(QUICK_SET)?.sources[0]);

  useEffect(() => {
    const path = joinPath('sources', file.name);
    const write: QuickWrites = {
      bytes: (bytes, former) => quickMd.writeBinary(id, bytes, former),
      text: (text, former) => quickMd.write(id, text, former),
    };
    const fs = new QuickFileFS(joinPath(QUICK_SET, path), file, file.editable ? write : undefined);
    const onChanged: typeof platform.onVaultChanged = (handler) =>
      quickMd.onChanged((changed) => {
        if (changed === id) handler([fs.src]);
      });
    useAppStore.setState({ platform: quickPlatform(platform, fs, file, onChanged) });
    void openLibrary(file.name).then(() => {
      useAppStore.setState({ mode: 'reading', screen: 'set', set: QUICK_SET, source: path, view: 'read' });
    });
  }, [platform, quickMd, id, file]);

  useEffect(() => saveBeforeClosing(saveAll), []);
  useEffect(() => installUndoKeys(), []);

  if (!source) return null;
  const isMedia = file.kind === 'audio' || file.kind === 'video';
  return (
    <>
      {isMedia ? <MediaPlayer set={QUICK_SET} source={source} bare /> : <SourceView set={QUICK_SET} source={source} />}
      <ActionSheet />
      <UnsavedNotice />
      <Toast />
    </>
  );
}
