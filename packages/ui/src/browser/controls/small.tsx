import { LoaderCircle } from 'lucide-react';
import { cleanErrorText, useAppStore } from '../../frame/app/index.ts';

export const say = (text: string): void => useAppStore.getState().showToast(text);

/** Shows a failure as a notice. */
export const orSay = (work: Promise<unknown> | undefined): Promise<unknown> =>
  Promise.resolve(work).catch((error) => say(cleanErrorText(error)));

export const Spinner = ({ size = 16 }: { size?: number }) => (
  <LoaderCircle className="spin web-icon" size={size} aria-hidden />
);

interface SwitchProps {
  label: string;
  title?: string;
  checked: boolean;
  onChange(checked: boolean): void;
}

export const Switch = ({ label, title, checked, onChange }: SwitchProps) => (
  <input
    type="checkbox"
    role="switch"
    className="switch"
    aria-label={label}
    title={title}
    checked={checked}
    aria-checked={checked}
    onChange={(event) => onChange(event.currentTarget.checked)}
  />
);
