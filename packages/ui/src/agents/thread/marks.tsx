import { ChevronRight, LoaderCircle } from 'lucide-react';

/** Turns with the `aria-expanded` of the button that holds it. */
export const Caret = () => <ChevronRight className="chat-caret" size={13} aria-hidden />;

export const Spinner = () => <LoaderCircle className="spin" size={14} aria-hidden />;
