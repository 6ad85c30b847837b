/** What stands on the map for a person. */
interface GeoIcon {
  /** Travels with positions: never rename one. */
  id: string
  emoji: string
  label: string
  /** A word beside the picture. */
  badge?: string
  /** Of the program's own set. */
  ours?: boolean
}

const OURS: readonly GeoIcon[] = [
  { id: 'poop', emoji: '💩', label: 'Кака' },
  { id: 'planet', emoji: '🪐', label: 'Планета' },
  { id: 'moya', emoji: '❤️', label: 'МОЯ', badge: 'МОЯ' },
  { id: 'lemon', emoji: '🍋', label: 'Лимон' },
  { id: 'jeep', emoji: '🚙', label: 'Джип' },
  { id: 'bike', emoji: '🚲', label: 'Велосипед' },
  { id: 'chair', emoji: '🪑', label: 'Стул' },
  { id: 'earth', emoji: '🌍', label: 'Земля' },
  { id: 'rocket', emoji: '🚀', label: 'Ракета' },
  { id: 'star', emoji: '⭐', label: 'Звезда' },
  { id: 'ufo', emoji: '🛸', label: 'НЛО' },
]

const OTHERS = `
heart 💖 Сердце
kiss 💋 Поцелуй
fire 🔥 Огонь
crown 👑 Корона
diamond 💎 Алмаз
rose 🌹 Роза
tulip 🌷 Тюльпан
sunfl 🌻 Подсолнух
cat 🐱 Кот
dog 🐶 Пёс
fox 🦊 Лиса
bear 🐻 Медведь
panda 🐼 Панда
lion 🦁 Лев
tiger 🐯 Тигр
wolf 🐺 Волк
rabbit 🐰 Заяц
mouse 🐭 Мышь
frog 🐸 Лягушка
unicorn 🦄 Единорог
dragon 🐲 Дракон
owl 🦉 Сова
penguin 🐧 Пингвин
dolphin 🐬 Дельфин
whale 🐳 Кит
car 🚗 Машина
taxi 🚕 Такси
bus 🚌 Автобус
tram 🚊 Трамвай
train 🚆 Поезд
metro 🚇 Метро
plane ✈️ Самолёт
heli 🚁 Вертолёт
ship 🚢 Корабль
sail ⛵ Парусник
scooter 🛴 Самокат
moto 🏍️ Мотоцикл
skate 🛹 Скейт
run 🏃 Бегу
walk 🚶 Иду
ski ⛷️ Лыжи
snowb 🏂 Сноуборд
coffee ☕ Кофе
tea 🍵 Чай
pizza 🍕 Пицца
burger 🍔 Бургер
sushi 🍣 Суши
cake 🍰 Торт
donut 🍩 Пончик
icecream 🍦 Мороженое
wine 🍷 Вино
beer 🍺 Пиво
champagne 🍾 Шампанское
apple 🍎 Яблоко
peach 🍑 Персик
grape 🍇 Виноград
chili 🌶️ Перец
sun ☀️ Солнце
moon 🌙 Луна
cloud ☁️ Облако
rain 🌧️ Дождь
snow ❄️ Снег
storm ⛈️ Гроза
rainbow 🌈 Радуга
comet ☄️ Комета
alien 👽 Пришелец
robot 🤖 Робот
ghost 👻 Привидение
skull 💀 Череп
devil 😈 Чертёнок
angel 😇 Ангел
cool 😎 Крутой
think 🤔 Думаю
sleep 😴 Сплю
party 🥳 Праздник
cry 😢 Грущу
lol 😂 Смеюсь
wink 😉 Подмигиваю
home 🏠 Дом
office 🏢 Офис
school 🏫 Школа
hospital 🏥 Больница
church ⛪ Церковь
tent ⛺ Палатка
pin 📌 Кнопка
flag 🚩 Флажок
target 🎯 Цель
key 🔑 Ключ
lock 🔒 Замок
gift 🎁 Подарок
balloon 🎈 Шарик
camera 📷 Фотоаппарат
phone 📱 Телефон
laptop 💻 Ноутбук
game 🎮 Игра
music 🎵 Музыка
guitar 🎸 Гитара
mic 🎤 Микрофон
book 📖 Книга
pen 🖊️ Ручка
money 💰 Деньги
bomb 💣 Бомба
zap ⚡ Молния
drop 💧 Капля
leaf 🍃 Листья
tree 🌳 Дерево
cactus 🌵 Кактус
mushroom 🍄 Гриб
spider 🕷️ Паук
bug 🐞 Жук
bee 🐝 Пчела
butterfly 🦋 Бабочка
`

/** In the order of the picker. */
export const geoIcons: readonly GeoIcon[] = [
  ...OURS.map((icon) => ({ ...icon, ours: true })),
  ...OTHERS.trim()
    .split('\n')
    .map((line) => {
      const [id = '', emoji = '', label = ''] = line.split(' ')
      return { id, emoji, label }
    }),
]

const byId = new Map(geoIcons.map((icon) => [icon.id, icon]))

/** The first one stands for every id that we don't know. */
export const geoIcon = (id: string | undefined): GeoIcon => byId.get(id ?? '') ?? geoIcons[0]!
