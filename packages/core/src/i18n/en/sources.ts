export default {
  '「{name}」里装的是子集合，不能直接放文件，请放进它的某个子集合：{kids}':
    '“{name}” holds other sets, so it can’t take files directly. Put them into one of its sets: {kids}',
} satisfies Record<string, string>;
