import type { QuickFile } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { Music } from 'lucide-react';
import { useState } from 'react';
import { toPageAddress } from '../../../kit/platform/index.ts';

/** Plays a sound or a film with the browser's own controls; only what is played is read. */
export function MediaPlayer({ file }: { file: QuickFile }) {
  const [failed, setFailed] = useState(false);
  if (failed) {
    return (
      <div className="empty" role="alert">
        <strong>{tx('这个文件放不出来')}</strong>
        <p>{tx('它可能不完整，或者用了这里不支持的编码。')}</p>
      </div>
    );
  }
  const shared = {
    src: toPageAddress(file.url),
    controls: true,
    autoPlay: true,
    'aria-label': file.name,
    onError: () => setFailed(true),
  };
  return file.kind === 'video' ? (
    <video className="qmd-video" {...shared} />
  ) : (
    <div className="empty qmd-audio">
      <Music size={40} strokeWidth={1.3} aria-hidden />
      <strong>{file.name}</strong>
      <audio {...shared} />
    </div>
  );
}
