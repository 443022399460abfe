export default {
  浏览器预览书库: 'Browser preview library',
  '这个版本还不能从手机连接。': 'This version can’t be reached from a phone yet.',
} satisfies Record<string, string>;
