const TIMEOUT_MS = 15_000;

/** What a phone shows. Relays keep it and may read it, so it never says what is waiting. */
export interface PushMessage {
  /** Whoever knows it can read along: it appears in no log, and nor does an error's text, which may name it. */
  topic: string;
  title: string;
  message: string;
  /** What a tap opens. */
  click?: string | undefined;
  priority?: number;
}

/** Publishes to an ntfy server. A failure is only logged. */
export async function publishPush(server: string, message: PushMessage, tag: string): Promise<void> {
  try {
    const response = await fetch(server, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify(message),
      signal: AbortSignal.timeout(TIMEOUT_MS),
    });
    await response.body?.cancel();
    if (!response.ok) console.warn(`[${tag}] send failed`, response.status);
  } catch (error) {
    console.warn(`[${tag}] send failed`, error instanceof Error ? error.name : '');
  }
}
