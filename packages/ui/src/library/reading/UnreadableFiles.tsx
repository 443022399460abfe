import { tx } from '@lumivane/core/i18n';
import { TriangleAlert } from 'lucide-react';
import { useShallow } from 'zustand/react/shallow';
import { useAppStore } from '../../frame/app/index.ts';

const MOST = 5;

/** The library's files that are there and can't be read, as far as their paths fit. */
export const useUnreadable = (fits: (path: string) => boolean): string[] =>
  useAppStore(useShallow((app) => [...(app.vault?.unreadable ?? [])].filter(fits).sort()));

/** Names damaged files, so that their owner can mend them. */
export function UnreadableFiles({ paths }: { paths: readonly string[] }) {
  const reveal = useAppStore((app) => app.platform?.reveal);
  if (paths.length === 0) return null;
  return (
    <div className="unreadable-files" role="status">
      <TriangleAlert size={16} aria-hidden />
      <div>
        <strong>{tx('有文件读不出来')}</strong>
        <p>{tx('文件都还在，只是内容的格式不对或者打不开。用文本编辑器改好，再重新打开窗口就会回来。')}</p>
        {paths.slice(0, MOST).map((path) => (
          <button
            key={path}
            type="button"
            disabled={!reveal}
            title={reveal && tx('在文件夹里显示')}
            onClick={() => void reveal?.(path)}
          >
            {path}
          </button>
        ))}
        {paths.length > MOST && <p>{tx('还有 {v0} 项', { v0: paths.length - MOST })}</p>}
      </div>
    </div>
  );
}
