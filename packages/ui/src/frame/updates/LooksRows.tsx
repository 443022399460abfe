/*
 * Shows the switch for automatic fetching and, while it is off, a row that fetches everything
 * once. The switch's value comes from the platform's updater, and the outcome of a manual fetch is
 * kept only in this component.
 */
import { tx } from '@lumivane/core/i18n';
import { LoaderCircle } from 'lucide-react';
import { useEffect, useState } from 'react';
import { Row, SwitchRow } from '../../kit/controls/index.ts';
import { cleanErrorText } from '../app/index.ts';
import { lookNow, updater } from './update-store.ts';

/** Whether news are fetched day by day, and where they aren't, a way to have them. */
export function LooksRows() {
  // Stays undefined until the updater has answered, and if it is missing or fails; nothing is
  // drawn then, rather than a switch in a guessed position.
  const [on, setOn] = useState<boolean>();
  const [state, setState] = useState<'idle' | 'busy' | 'done'>('idle');
  const [problem, setProblem] = useState('');
  const fail = (error: unknown) => setProblem(cleanErrorText(error));
  // Without an argument `looks` asks for the setting; the switch passes the new value and shows
  // what comes back.
  useEffect(() => void updater()?.looks().then(setOn, console.warn), []);

  function look(): void {
    setState('busy');
    setProblem('');
    lookNow().then(
      () => setState('done'),
      (error) => {
        // Back to 'idle', so the button can be pressed again beside the error.
        setState('idle');
        fail(error);
      },
    );
  }

  if (on === undefined) return null;
  const note = tx('新版本、模型列表、广告规则和视频下载工具。关掉以后，只有你点了才联网去取');
  return (
    <>
      <SwitchRow
        label={tx('自动获取更新')}
        note={note}
        checked={on}
        onChange={(to) => void updater()?.looks(to).then(setOn, fail)}
      />
      {!on && (
        <Row
          label={tx('现在全部获取一次')}
          note={<span role="status">{problem || (state === 'done' ? tx('都已是最新') : '')}</span>}
        >
          <button type="button" className="btn s" disabled={state === 'busy'} onClick={look}>
            {state === 'busy' ? <LoaderCircle className="spin" size={15} aria-label={tx('正在检查…')} /> : tx('获取')}
          </button>
        </Row>
      )}
    </>
  );
}
