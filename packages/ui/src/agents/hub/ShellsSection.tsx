/*
 * Lists the shells of the catalog and keeps their state fresh. Detection runs on mount and again
 * when the window gets the focus, and fills the shared store from which the rows are drawn. Rows
 * follow the catalog, so a shell that has no detection result yet still has one.
 */
import { tx } from '@lumivane/core/i18n';
import { useEffect } from 'react';
import { Row, Section } from '../../kit/controls/index.ts';
import { DetectButton } from './buttons.tsx';
import { ShellRow } from './ShellRow.tsx';
import { detectShells, useHub } from './store.ts';
import { loadUpdates } from './updates.ts';
import './hub.css';

/** The outside shells, each with its state on this computer. */
export default function ShellsSection() {
  const { catalog, shells, logins, detections, error } = useHub();
  useEffect(() => {
    void detectShells();
    // The user may have signed in from a terminal, or changed a shell in another window.
    const catchUp = () => useHub.getState().detecting || detectShells(false, { quietly: true });
    window.addEventListener('focus', catchUp);
    return () => window.removeEventListener('focus', catchUp);
  }, []);
  // Update information is loaded only after a first detection has been counted, and again whenever
  // the count changes. `void` keeps the result from being returned to React as a cleanup.
  useEffect(() => void (detections > 0 && loadUpdates()), [detections]);
  return (
    <Section title={tx('外壳')} note={tx('Lumivane 只启动你自己装好的命令行，不替你安装，也不读取它们的登录令牌。')}>
      <Row
        label={tx('这台电脑上的编程 agent')}
        note={
          error ? (
            <span className="hub-bad" role="alert">
              {error}
            </span>
          ) : (
            tx('安装、升级或登录之后，重新检测一次')
          )
        }
      >
        <DetectButton />
      </Row>
      {catalog.map((shell) => (
        <ShellRow
          key={shell.id}
          shell={shell}
          info={shells.find(({ id }) => id === shell.id)}
          login={logins.find(({ id }) => id === shell.id)}
        />
      ))}
    </Section>
  );
}
