import type { Card } from '@lumivane/core/formats';
import { noteHeight } from './heights.ts';

/** What an element shows, for remembering its height. */
export interface Measured {
  node: string;
  card: Card | undefined;
  width: number;
  root: boolean;
  /** Its height says nothing about the card, such as while a text is edited. */
  passing: boolean;
}

/** The heights of the cards on the screen, as the browser laid them out. */
export class LiveHeights {
  private readonly heights = new Map<string, number>();
  private readonly subjects = new WeakMap<Element, Measured>();
  private readonly observer: ResizeObserver;

  constructor(changed: () => void) {
    this.observer = new ResizeObserver((entries) => {
      let news = false;
      for (const { target, borderBoxSize } of entries) {
        const subject = this.subjects.get(target);
        const height = borderBoxSize[0]?.blockSize;
        if (!subject || !height) continue;
        if (subject.card && !subject.passing) noteHeight(subject.card, subject.width, subject.root, height);
        if (Math.abs((this.heights.get(subject.node) ?? 0) - height) < 0.5) continue;
        this.heights.set(subject.node, height);
        news = true;
      }
      if (news) changed();
    });
  }

  get(node: string): number | undefined {
    return this.heights.get(node);
  }

  watch(element: Element, subject: Measured): void {
    const known = this.subjects.has(element);
    this.subjects.set(element, subject);
    if (!known) this.observer.observe(element);
  }

  forget(element: Element, node: string): void {
    this.observer.unobserve(element);
    this.subjects.delete(element);
    this.heights.delete(node);
  }

  stop(): void {
    this.observer.disconnect();
  }
}
