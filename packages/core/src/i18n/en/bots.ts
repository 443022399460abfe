/** What bots write into their chats, and what they say when something is wrong. */
export default {
  不确定有没有发出去: 'It is not certain whether this was sent',
};
