import { ErrorBoundary } from '../../kit/controls/index.ts';
import { type ChatPlace, chatPlaces } from '../chat-places/index.ts';

/** What other features have registered for a place of a conversation. */
export function ChatViews({ place, sessionKey }: { place: ChatPlace; sessionKey: string }) {
  return chatPlaces.views[place].map((view) => (
    <ErrorBoundary key={view.id} label={view.id}>
      <view.component sessionKey={sessionKey} />
    </ErrorBoundary>
  ));
}
