/** The source of a pattern for the lower-cased names and labels of password, verification code and card fields. */
export const SECRET_FIELD = `password passwd passcode passphrase one-time-code cc-(?:number|csc|exp)
  (?:^|[^a-z])(?:pwd?|pass|pin|t?otp|2fa|mfa|cv[vc]2?|csc)(?![a-z]) card.?(?:number|num|no(?![a-z])) credit.?card captcha
  (?:verification|verify|security|sms|auth|authentication|one.time|recovery).?code
  密码 密碼 口令 验证码 驗證碼 校验码 动态码 安全码 安全碼 卡号 卡號`
  .split(/\s+/)
  .join('|');
