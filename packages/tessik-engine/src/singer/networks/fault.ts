import type { Texts } from '@lumivane/core/music';

/** Why a singer can't sing, in words for whoever uses it. */
export class BankFault extends Error {
  readonly texts: Texts;

  constructor(zh: string, en: string) {
    super(en);
    this.texts = { zh, en };
  }
}
