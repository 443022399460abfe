import { digestOf, sizeOf } from '@lumivane/downloads';
import type { CatalogueFile } from './catalogue.ts';

/** Whether a file of the catalogue lies there, whole and unchanged. */
export async function isWhole(path: string, { bytes, sha256 }: CatalogueFile): Promise<boolean> {
  return (await sizeOf(path)) === bytes && (await digestOf(path)) === sha256;
}

/** Lets only so many run at once. The number may be lowered while others wait. */
export class Turns {
  most: number;
  private running = 0;
  private readonly waiting: (() => void)[] = [];

  constructor(most: number) {
    this.most = most;
  }

  async take<T>(work: () => Promise<T>): Promise<T> {
    while (this.running >= this.most) await new Promise<void>((next) => this.waiting.push(next));
    this.running++;
    try {
      return await work();
    } finally {
      this.running--;
      this.waiting.shift()?.();
    }
  }
}
