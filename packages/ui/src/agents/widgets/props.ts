import type { WidgetRecord } from '@lumivane/ai/widgets';

export interface WidgetProps {
  record: WidgetRecord;
  /** What is to be kept on the record has changed. */
  onReport: (report: { state?: Record<string, unknown>; h?: number }) => void;
  /** Sends a message in the user's name. */
  onPrompt: (text: string) => void;
}
