import { glyphShortcuts } from '@lumivane/core/i18n';
import type { ButtonHTMLAttributes, ReactNode } from 'react';

interface IconButtonProps extends Omit<ButtonHTMLAttributes<HTMLButtonElement>, 'title'> {
  /** Its name, shown as the tooltip; key glyphs are written as on this system. */
  label: string;
  /** For a button that stays pressed. */
  pressed?: boolean;
  children: ReactNode;
}

/** A button that is only an icon. */
export function IconButton({ label, pressed, className, children, ...button }: IconButtonProps) {
  const text = glyphShortcuts(label);
  return (
    <button
      type="button"
      {...button}
      className={['icon-btn', pressed && 'on', className].filter(Boolean).join(' ')}
      title={text}
      aria-label={text}
      aria-pressed={pressed}
    >
      {children}
    </button>
  );
}
