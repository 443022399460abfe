import type { ReactNode } from 'react';

interface SettingsHeroProps {
  /** Names the block for style sheets and tests. */
  id: string;
  icon: ReactNode;
  title: string;
  status: ReactNode;
  tone?: 'idle' | 'ok' | 'warn';
  action?: ReactNode;
}

/** The head of a page of settings: what it is about, and how that stands. */
export const SettingsHero = ({ id, icon, title, status, tone = 'idle', action }: SettingsHeroProps) => (
  <header className="mu-hero" data-hero={id} data-tone={tone}>
    <span className="mu-hero-icon" aria-hidden>
      {icon}
    </span>
    <div className="mu-hero-text">
      <strong>{title}</strong>
      <p className="mu-hero-status" title={typeof status === 'string' ? status : undefined}>
        <span className="mu-hero-dot" aria-hidden /> {status}
      </p>
    </div>
    {action}
  </header>
);
