/**
 * Translates the two steps of connecting a service by hand: creating an access token at {name},
 * then pasting it.
 */
export default {
  '去 {name} 生成访问令牌': 'Create an access token at {name}',
  粘贴访问令牌: 'Paste the access token',
} satisfies Record<string, string>;
