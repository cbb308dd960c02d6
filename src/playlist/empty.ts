import { _plCloudRowMap } from '../online/cloud_rows'
import { _plLikedKeys } from '../songs/favourites'
import { _plItems } from '../songs/list'
import { songsComing } from '../storage/library_ready'
import { _plAddBtnClick } from './import/import'
import { _plQueryRaw, _plTab, setQuery, type Tab } from './list_state'
import { listNotice, type NoticeAction } from './notice'
import { _plSelMode } from './selection'
import { showTab } from './tabs/tabs'

/** Neither this device nor any library that is known has a song. */
export const libraryEmpty = () => !_plItems.length && !songsComing && !_plCloudRowMap().size

function heart() {
  const el = document.createElement('span')
  el.style.color = '#ff7aa2'
  el.textContent = '♡'
  return el
}
const joined = (...parts: (string | Node)[]) => {
  const text = document.createDocumentFragment()
  text.append(...parts)
  return text
}

interface Text {
  first: string
  second?: string | Node
  tip?: string | Node
}
const texts: Record<Exclude<Tab, 'online'>, () => Text> = {
  all: () => ({ first: '还没有歌曲', tip: '支持整个文件夹导入，一次可加很多首' }),
  recent: () =>
    libraryEmpty()
      ? { first: '还没有播放记录', tip: '先加几首歌，播放过的会出现在这里' }
      : { first: '还没有播放记录', second: '播放过的歌曲会出现在这里' },
  liked: () => {
    if (libraryEmpty())
      return { first: '还没有喜欢的歌曲', tip: joined('先加几首歌，播放时点控制栏的', heart(), '就能收藏') }
    return { first: '还没有喜欢的歌曲', second: joined('播放时点控制栏的', heart(), '即可收藏') }
  },
}

/** Why this device's tabs show nothing, and the way on. */
export function emptyNotice() {
  if (_plQueryRaw)
    return listNotice([`没有匹配「${_plQueryRaw}」的歌`], {
      tip: '换个关键词；中文可直接输全拼或首字母（如 haikuo / hktk）；空格分隔多个关键词',
      actions: [
        {
          text: '✕ 清空搜索',
          run: () => setQuery(''),
        },
        { text: '☁ 去云端曲库找', run: () => showTab('online') },
      ],
    })
  if (songsComing) return listNotice(['正在读取歌曲…'])
  const add: NoticeAction = {
    id: 'plEmptyAdd',
    text: '＋ 导入本地歌曲',
    main: true,
    run: _plAddBtnClick,
  }
  const actions = !_plSelMode && (_plTab === 'all' || libraryEmpty()) ? [add] : []
  if (_plTab === 'liked' && _plLikedKeys.size) {
    const count = document.createElement('b')
    count.textContent = String(_plLikedKeys.size)
    return listNotice([joined('云端收藏了 ', count, ' 首，当前还没连上曲库')], {
      tip: '到「云端」页登录或「连接我的曲库」后，它们会回到这里',
      actions,
    })
  }
  const { first, second, tip } = texts[_plTab === 'online' ? 'all' : _plTab]()
  return listNotice(second ? [first, second] : [first], { tip, actions })
}
