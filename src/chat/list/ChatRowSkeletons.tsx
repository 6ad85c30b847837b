/** Stand in for chats that are still on their way. */
export const ChatRowSkeletons = ({ count = 5 }: { count?: number }) => (
  <div role="status" aria-label="Загружаем чаты">
    {Array.from({ length: count }, (_, n) => (
      <div key={n} className="chat-row skeleton" aria-hidden>
        <span className="avatar" />
        <span className="chat-row-main">
          <i style={{ width: `${46 + ((17 * n) % 30)}%` }} />
          <i style={{ width: `${62 + ((11 * n) % 28)}%` }} />
        </span>
      </div>
    ))}
  </div>
)
