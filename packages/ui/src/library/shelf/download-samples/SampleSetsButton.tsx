/*
 * A button that fetches the sample sets and shows in its own label how far it has come. The
 * download reports through a callback into `progress`, which also blocks a second click. The end
 * is told by a toast, whether it worked or not.
 */
import { tx } from '@lumivane/core/i18n';
import { Download } from 'lucide-react';
import { useState } from 'react';
import { cleanErrorText, useAppStore } from '../../../frame/app/index.ts';
import { downloadSite } from '../../../kit/download-site/index.ts';
import { downloadSampleSets } from './download.ts';

/** Adds the sample sets to the library. */
export function SampleSetsButton({ onDone }: { onDone?: () => void }) {
  const site = downloadSite.use();
  // Null when idle, 'waiting' from the click to the first report, then the counts.
  const [progress, setProgress] = useState<{ done: number; total: number } | 'waiting' | null>(null);
  const add = async () => {
    const { showToast } = useAppStore.getState();
    setProgress('waiting');
    try {
      const { length: n } = await downloadSampleSets((done, total) => setProgress({ done, total }));
      // Called only on success, before the toast.
      onDone?.();
      showToast(tx('已添加 {n} 个示例集合', { n }));
    } catch (error) {
      showToast(cleanErrorText(error));
    } finally {
      // Runs after a failure too, so the button can be tried again.
      setProgress(null);
    }
  };
  return (
    <button
      type="button"
      className="btn s"
      disabled={progress !== null}
      title={
        site
          ? tx('从下载站取四个示例集合：各种格式的原文、卡片、脑图节点和练习题都有')
          : tx('加上四个示例集合：各种格式的原文、卡片、脑图节点和练习题都有')
      }
      onClick={() => void add()}
    >
      <Download size={15} aria-hidden />
      {progress === null
        ? tx('创建示例集合')
        : progress === 'waiting'
          ? tx('正在下载示例集合…')
          : tx('正在下载示例集合 {done}/{total}…', progress)}
    </button>
  );
}
