/** The emoji at hand beside the stickers, in their order. */
export const PICKER_EMOJIS: readonly string[] =
  '😀 😂 🥹 😍 😘 😎 🤔 🙄 😢 😭 😡 🤮 🥳 😴 🤝 👍 👎 👏 🙏 💪 ❤️ 🔥 ⭐ 🎉 💩 🚀 ✨ 💯 👀 🫡 🤷 🙈 💬 📎 🎤 📸'.split(
    ' ',
  )
