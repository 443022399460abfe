export type StartReason = 'no browser' | 'old browser' | 'full disk' | 'browser ended';

/** Why no window can come, or stay. Whoever tells the user may say it in their language, by the reason and what it is `about`. */
export class StartFault extends Error {
  readonly reason: StartReason;
  readonly about: string;
  constructor(reason: StartReason, message: string, about = '') {
    super(message);
    this.reason = reason;
    this.about = about;
  }
}
