/*
 * Draws the overview page of a conversation's pane: a header with a button that leads to the tabs,
 * then the sections held in the pane-kinds store, in the store's order. A section is given only
 * the chat's key. The notice at the end is rendered whether or not a section shows something,
 * since this component can't tell which of them are empty.
 */
import { tx } from '@lumivane/core/i18n';
import { LayoutList } from 'lucide-react';
import { showPane, usePaneKinds } from '../../pane-tabs/index.ts';
import { CollapseButton } from '../PaneButtons.tsx';
import { PaneNotice } from '../rows.tsx';
import './overview.css';

function OverviewHead({ chatKey }: { chatKey: string }) {
  return (
    <header className="vp-head pane-head">
      <h2>{tx('概览')}</h2>
      <div className="vp-buttons">
        <button type="button" className="pane-button" onClick={() => showPane(chatKey, 'tabs')}>
          {tx('标签页')}
        </button>
        <CollapseButton chatKey={chatKey} />
      </div>
    </header>
  );
}

/** What a conversation has done so far. */
export function Overview({ chatKey }: { chatKey: string }) {
  const sections = usePaneKinds((state) => state.sections);
  return (
    <>
      <OverviewHead chatKey={chatKey} />
      <div className="pane-scroll overview">
        {sections.map((section) => (
          <section.component key={section.id} chatKey={chatKey} />
        ))}
        <PaneNotice
          icon={<LayoutList size={28} strokeWidth={1.4} aria-hidden />}
          text={tx('AI 改过的文件、看过的来源和正在做的任务会列在这里。')}
        />
      </div>
    </>
  );
}
