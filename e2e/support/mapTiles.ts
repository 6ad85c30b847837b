import type { Page } from '@playwright/test'

const tile = '<svg xmlns="http://www.w3.org/2000/svg" width="256" height="256"><rect width="256" height="256" /></svg>'

/** Stands in for the map's tile server. The answer grows with the paths that the page asks for. */
export async function serveMapTiles(page: Page): Promise<string[]> {
  const asked: string[] = []
  await page.route('https://tile.openstreetmap.org/**', (route) => {
    asked.push(new URL(route.request().url()).pathname)
    return route.fulfill({ contentType: 'image/svg+xml', body: tile })
  })
  return asked
}
