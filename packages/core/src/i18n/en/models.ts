export default {
  模型请求失败: 'The request to the model failed',
  '{k}：服务端说客户端版本太旧。请更新 Lumivane 后重试':
    '{k}: The provider says this client is too old. Update Lumivane and try again',
  '{k}：内容超出了这个模型的上下文长度。请缩短内容，或换一个上下文更长的模型':
    '{k}: This is more than the model’s context holds. Shorten it, or choose a model with a longer context',
  '{k}：这个账号的额度用完了。请到服务商那里充值或等额度恢复，也可以在设置里换一个模型':
    '{k}: This account’s allowance is used up. Top it up with the provider, wait until it renews, or choose another model in Settings',
  '{k}：连不上模型服务。请检查网络或代理，然后重试':
    '{k}: Can’t reach the model’s provider. Check your network or proxy, then try again',
  '{k}：API key 不对，或者登录已失效。请在设置里重新填写或登录':
    '{k}: The API key is wrong or the sign-in has expired. Enter the key or sign in again in Settings',
  '{k}：请求太频繁，被服务商限流了。请等一会儿再试，或换一个模型':
    '{k}: The provider’s rate limit was reached. Wait a moment and try again, or choose another model',
  '{k}：服务商没有这个模型，或者这个账号不能用它。请在设置里换一个模型':
    '{k}: The provider has no such model, or this account can’t use it. Choose another model in Settings',
  '{k}：回复到一半连接断了。请重试': '{k}: The connection broke in the middle of the reply. Please try again',
  '{k}：服务商那边出了故障或太忙。请稍后重试，或换一个模型':
    '{k}: The provider is down or overloaded. Try again later, or choose another model',
  '本地模型不见了：{key}': 'The local model is gone: {key}',
  本地: 'Local',
  '没有这个服务商：{provider}': 'There is no such provider: {provider}',
  '这不像 API key：里面不该有空格、换行或中文字符':
    'That doesn’t look like an API key: a key has no spaces, line breaks or special letters',
  '还没有可用的模型：请在设置里登录或填写 API key': 'No model yet: sign in or enter an API key in Settings',
  模型不存在: 'There is no such model',
  已取消: 'Cancelled',
  '系统钥匙串锁着或拒绝了访问。请解锁后重试；已保存的 key 和登录都没有动':
    'The system keychain is locked or refused access. Unlock it and try again; your saved keys and sign-ins are untouched',
  '找不到系统钥匙串，已保存的 key 和登录要靠它才能读出。请启动钥匙串服务后重试；它们都没有动':
    'The system keychain can’t be found, and your saved keys and sign-ins can’t be read without it. Start the keychain service and try again; they are untouched',
} satisfies Record<string, string>;
