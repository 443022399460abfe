/*
 * Gives the pane's pages their common parts: a titled section, a row that is a button, a notice
 * for empty tabs, and a hook that cuts a list short. The hook's result fits the section: its
 * `more` becomes the link in the header, and is missing when nothing is held back.
 */
import { tx } from '@lumivane/core/i18n';
import { type ButtonHTMLAttributes, type ReactNode, useState } from 'react';

interface PaneSectionProps {
  title: string;
  /** Stands after the title. */
  count?: ReactNode;
  more?: { label: string; run: () => void };
  children: ReactNode;
}

export function PaneSection({ title, count, more, children }: PaneSectionProps) {
  return (
    <section className="pane-section" aria-label={title}>
      <header>
        <h3>{title}</h3>
        {count !== undefined && <span>{count}</span>}
        {more && (
          <button type="button" className="pane-more" onClick={more.run}>
            {more.label}
          </button>
        )}
      </header>
      {children}
    </section>
  );
}

/** The first items of a section's list, until its link "显示更多" is used. */
export function useFirstItems<T>(items: T[], most: number): Pick<PaneSectionProps, 'more'> & { shown: T[] } {
  // Stays set until the component unmounts, also when the list changes meanwhile.
  const [all, setAll] = useState(false);
  // With `most` at 6, six items are shown whole, and seven become six and the link.
  if (all || items.length <= most) return { shown: items };
  return { shown: items.slice(0, most), more: { label: tx('显示更多'), run: () => setAll(true) } };
}

interface PaneRowProps extends ButtonHTMLAttributes<HTMLButtonElement> {
  icon: ReactNode;
  label: string;
  /** Follows the label, and gives way before it. */
  note?: string;
  /**
   * Anything falsy draws nothing, so a caller can pass `condition && element`.
   */
  end?: ReactNode;
}

export function PaneRow({ icon, label, note, end, ...button }: PaneRowProps) {
  // The caller's attributes are spread last, so a `title` among them replaces the label as
  // tooltip, and one passed as undefined removes it.
  return (
    <button type="button" className="pane-row" title={label} {...button}>
      {icon}
      <span className="pane-row-label">{label}</span>
      <span className="pane-row-note">{note}</span>
      {end && <span className="pane-row-end">{end}</span>}
    </button>
  );
}

/** Fills a tab that has nothing to show. */
export function PaneNotice({ icon, text, children }: { icon?: ReactNode; text?: string; children?: ReactNode }) {
  return (
    <div className="empty pane-notice">
      {icon}
      {text && <p>{text}</p>}
      {children}
    </div>
  );
}
