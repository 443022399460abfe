import { joinPath } from '@lumivane/core/library';
import { useEffect } from 'react';
import { openLibrary, Toast, useAppStore } from '../../../frame/app/index.ts';
import { ActionSheet } from '../../../kit/controls/index.ts';
import { readerFor } from '../../reading/index.ts';
import { SourceView } from '../../source-view/index.ts';
import type { QuickScreenProps } from '../screens.ts';
import { MediaPlayer } from './MediaPlayer.tsx';
import { QUICK_SET, QuickFileFS } from './quick-file-fs.ts';
import { quickPlatform } from './quick-platform.ts';

/** The library's reader for the file's kind, over a library that holds nothing else. */
export default function ReaderScreen({ platform, quickMd, id, file }: QuickScreenProps) {
  const source = useAppStore((app) => app.vault?.sets.get(QUICK_SET)?.sources[0]);
  const version = useAppStore((app) => source && app.vault?.sourceVersion(QUICK_SET, source.path));

  useEffect(() => {
    const path = joinPath('sources', file.name);
    const write = (bytes: Uint8Array) => quickMd.writeBinary(id, bytes);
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

  if (!source) return null;
  const isMedia = file.kind === 'audio' || file.kind === 'video';
  return (
    <>
      {isMedia && !readerFor(source) ? (
        <MediaPlayer key={version} file={file} />
      ) : (
        <SourceView set={QUICK_SET} source={source} />
      )}
      <ActionSheet />
      <Toast />
    </>
  );
}
