/**
 * Labels the privacy settings that hold back sensitive content or let a local model answer
 * instead. “Block on match” is quoted by a transfer message too, so both have to keep the same
 * name.
 */
export default {
  命中即拦截: 'Block on match',
  '查到密钥、证件号这类内容时，不让它发给外壳':
    'Keys, identity numbers and the like are kept from the shells when they are found',
  本机模型: 'Local model',
  这样的一轮可以改由它来回答: 'It can answer such a turn instead',
  未选: 'None',
};
