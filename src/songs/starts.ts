import { startFavourites } from './favourites'
import { startImportPaths } from './import_paths'
import { startList } from './list'
import { startTags } from './tags'

export const songsStarts = {
  startList,
  startFavourites,
  startTags,
  startImportPaths,
}
