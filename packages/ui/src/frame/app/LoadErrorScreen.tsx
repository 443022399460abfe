/*
 * Shows why opening the library failed, with a hint about files moved to the cloud and a retry
 * that reloads the whole page.
 */
import { tx } from '@lumivane/core/i18n';
import { useAppStore } from './app-store.ts';

/** Stands in the window's place while its library can't be opened. */
export function LoadErrorScreen({ error }: { error: string }) {
  // False while `platform` is still null, so the button for another folder appears only once a
  // desktop shell is known.
  const onDesktop = useAppStore((app) => app.platform?.shell === 'desktop');
  const chooseVault = useAppStore((app) => app.chooseVault);
  return (
    <div className="empty load-error" role="alert">
      <strong>{tx('书库没能打开')}</strong>
      <p>{error}</p>
      <p className="empty-detail">
        {tx('如果书库放在开了 iCloud「优化 Mac 储存空间」的文件夹里，文件可能被移到了云端，需要先下载回本机。')}
      </p>
      <div className="empty-actions">
        <button type="button" className="btn p" onClick={() => location.reload()}>
          {tx('重试')}
        </button>
        {onDesktop && (
          <button type="button" className="btn s" onClick={() => void chooseVault()}>
            {tx('换一个书库位置…')}
          </button>
        )}
      </div>
    </div>
  );
}
