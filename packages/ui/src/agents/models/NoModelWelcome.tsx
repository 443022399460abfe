import { tx } from '@lumivane/core/i18n';
import { KeyRound } from 'lucide-react';
import { openSettings } from '../../frame/app/index.ts';

/**
 * In place of an empty conversation while there is no model. `text` says what one would be good for here; without it only the
 * way to the settings shows, for a conversation that has just said what is missing.
 */
export function NoModelWelcome({ className, text }: { className?: string; text?: string }) {
  return (
    <div className={className}>
      {text && (
        <>
          <h2>{tx('先接入一个模型')}</h2>
          <p>{text}</p>
        </>
      )}
      <button type="button" className="btn p" onClick={() => openSettings('ai')}>
        <KeyRound size={15} aria-hidden />
        {tx('设置模型')}
      </button>
    </div>
  );
}
