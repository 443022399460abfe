/*
 * Offers a button that copies the diagnostics text and a switch for the diagnostic log. The
 * section stays hidden until the log's state is known, and also when asking for it fails.
 */
import { tx } from '@lumivane/core/i18n';
import { useEffect, useState } from 'react';
import { useAppStore } from '../../frame/app/index.ts';
import { copyText, Row, Section, SwitchRow } from '../../kit/controls/index.ts';
import { corvash } from './store.ts';

async function copyDiagnostics(): Promise<void> {
  const text = corvash().diagnostics();
  // A failed request becomes `false`, so it ends in the same toast as a failed copy.
  const copied = await text.then(copyText, () => false);
  useAppStore.getState().showToast(copied ? tx('已复制') : tx('复制失败'));
}

export default function DiagnosticsSection() {
  const [log, setLog] = useState<{ enabled: boolean }>();
  useEffect(() => void corvash().diagGet().then(setLog, console.warn), []);
  if (!log) return null;
  const turn = (enabled: boolean) => {
    // The switch moves at once; the answer then confirms it, or a failure brings back the state
    // from before the click.
    setLog({ enabled });
    const answer = corvash().diagSet(enabled);
    answer.then(setLog, () => setLog(log));
  };
  return (
    <Section title={tx('诊断')}>
      <Row label={tx('复制诊断信息')} note={tx('外壳的版本、路径和最近的报错，不含令牌、对话内容和邮箱地址')}>
        <button type="button" className="btn s" onClick={copyDiagnostics}>
          {tx('复制')}
        </button>
      </Row>
      <SwitchRow
        label={tx('诊断日志')}
        note={tx('把外壳的启动和报错记在数据文件夹的 corvash/diag 里，保留 14 天，不会上传')}
        checked={log.enabled}
        onChange={turn}
      />
    </Section>
  );
}
