/** Between a round's end and the next request the stage is needed three times: what was heard just now still holds. */
export const FRESH_MS = 100;

/** An answer that the next step needs, asked for together with what this one does. It counts for a moment. */
export class Ahead<T> {
  private asked: { at: number; answer: Promise<T> } | undefined;

  ask(answer: Promise<T>): void {
    this.asked = { at: Date.now(), answer };
    // Whoever takes it hears of the failure.
    answer.catch(() => {});
  }

  take(): Promise<T> | undefined {
    const { asked } = this;
    this.forget();
    return asked && Date.now() - asked.at < FRESH_MS ? asked.answer : undefined;
  }

  forget(): void {
    this.asked = undefined;
  }
}
