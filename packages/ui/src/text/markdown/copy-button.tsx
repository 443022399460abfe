import { tx } from '@lumivane/core/i18n';
import { Check, Copy } from 'lucide-react';
import { type ReactElement, useEffect, useState } from 'react';
import { copyText, IconButton } from '../../kit/controls/index.ts';

/** How long a copy button confirms, in milliseconds. */
export const confirmedFor = 1400;

export interface CopyButtonProps {
  /** A function for a text that is costly to make. */
  text: string | (() => string);
  /** In milliseconds. */
  confirmFor?: number;
  className?: string;
}

/** Copies a text and confirms with a check mark. */
export function CopyButton({ text, confirmFor = confirmedFor, className }: CopyButtonProps): ReactElement {
  const [done, setDone] = useState(false);
  useEffect(() => {
    if (!done) return;
    const timer = setTimeout(() => setDone(false), confirmFor);
    return () => clearTimeout(timer);
  }, [done, confirmFor]);
  return (
    <IconButton
      label={tx('复制')}
      className={['ext-copy', done && 'done', className].filter(Boolean).join(' ')}
      onClick={() => void copyText(typeof text === 'string' ? text : text()).then((copied) => copied && setDone(true))}
    >
      {done ? <Check size={14} /> : <Copy size={14} />}
    </IconButton>
  );
}
