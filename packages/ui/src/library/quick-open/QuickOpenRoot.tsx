import type { QuickFile } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { useEffect, useState } from 'react';
import { cleanErrorText } from '../../frame/app/index.ts';
import type { Platform } from '../../kit/platform/index.ts';
import { QuickFrame } from './QuickFrame.tsx';
import { screenFor } from './screens.ts';

/** The root of a window that shows a single file. The page knows the file by its id only. */
export function QuickOpenRoot({ platform, id }: { platform: Platform; id: string }) {
  const { quickMd } = platform;
  const [file, setFile] = useState<QuickFile | null>(null);
  const [error, setError] = useState<string | null>(null);

  useEffect(() => {
    let wanted = true;
    setFile(null);
    setError(quickMd ? null : tx('打不开这个文件'));
    quickMd?.info(id).then(
      (info) => {
        if (!wanted) return;
        document.title = info.name;
        setFile(info);
      },
      (failure) => wanted && setError(cleanErrorText(failure)),
    );
    return () => {
      wanted = false;
    };
  }, [quickMd, id]);

  const Screen = file && screenFor(file);
  return (
    <QuickFrame platform={platform} name={file?.name ?? ''} error={error}>
      {Screen && quickMd && <Screen platform={platform} quickMd={quickMd} id={id} file={file} onError={setError} />}
    </QuickFrame>
  );
}
