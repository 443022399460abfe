/*
 * Picks the view for a message by its role and, for other roles, by whether it has a `transfer`.
 * An error boundary around each message keeps a failure while drawing one from taking down its
 * neighbours.
 */
import { tx } from '@lumivane/core/i18n';
import type { ComponentProps } from 'react';
import { ErrorBoundary } from '../../../kit/controls/index.ts';
import { chatPlaces } from '../../chat-places/index.ts';
import { Answer } from './Answer.tsx';
import { UserMessage } from './UserMessage.tsx';

/** A message of any kind, as it stands in its row. */
export function ThreadMessage(props: ComponentProps<typeof Answer>) {
  const { sessionKey, message, index } = props;
  // While no card is registered, a message with a transfer draws nothing; it does not fall back to
  // `Answer`.
  const TransferCard = chatPlaces.transfers?.card;
  return (
    <ErrorBoundary label={tx('对话')}>
      {message.role === 'user' ? (
        <UserMessage sessionKey={sessionKey} message={message} index={index} />
      ) : message.transfer ? (
        TransferCard && <TransferCard sessionKey={sessionKey} index={index} />
      ) : (
        <Answer {...props} />
      )}
    </ErrorBoundary>
  );
}
