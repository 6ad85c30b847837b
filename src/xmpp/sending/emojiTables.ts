/** The reaction bar. */
export const QUICK_EMOJIS = ['👍', '❤️', '😂', '😮', '😢', '🔥', '🪐', '💩'] as const

/** What the quick reaction gesture sends. */
export const QUICK_REACTION = '🪐'

/** The emoji picker, group by group. */
export const EMOJI_PICKER_GROUPS: readonly { title: string; emojis: readonly string[] }[] = [
  { title: 'Часто', emojis: '👍 👎 ❤️ 🔥 😂 😮 😢 🙏 👏 🎉 🪐 💩'.split(' ') },
  {
    title: 'Улыбки',
    emojis: '😀 😃 😄 😁 😅 🤣 🙂 😉 😊 😇 🥰 😍 🤩 😘 😗 😋 😛 🤪 🤨 🧐 🤓 😎 🥸 🤠 🥳 😏 😌 🤗 🤭 🤫'.split(' '),
  },
  {
    title: 'Грусть и злость',
    emojis: '🙁 😕 😟 😞 😔 😣 😖 😫 😩 🥺 😭 😤 😠 😡 🤬 😨 😰 😥 😓 🤯 😱 😳 🥵 🥶 😵 🤢 🤮 🤒 🤕 🥱'.split(' '),
  },
  { title: 'Руки', emojis: '👌 🤌 ✌️ 🤞 🫰 🤟 🤘 🤙 👈 👉 👆 👇 ☝️ ✋ 🖐️ 🖖 👋 🤝 💪 🫶'.split(' ') },
  { title: 'Сердца', emojis: '❤️‍🔥 💔 💕 💞 💓 💗 💖 💘 💝 🧡 💛 💚 💙 💜 🖤 🤍 🤎 💯'.split(' ') },
  {
    title: 'Космос и прочее',
    emojis:
      '🚀 🛰️ 🌍 🌙 ⭐ 🌟 ✨ ☄️ 🌞 🌈 ⚡ ❄️ 🎂 🎁 🏆 🥇 💎 💰 🍀 🎯 👀 🧠 🦾 🤖 👻 💀 🙈 🙉 🙊 🐈 🐕 🍕 🍺 ☕ 🍿 ⚽ 🎸 🎮 📌 ✅'.split(
        ' ',
      ),
  },
]
