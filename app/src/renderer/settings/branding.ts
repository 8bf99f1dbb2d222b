/** The product's name and logo as the user set them. */
import { $, API, html, setMarkup, state } from '../common'

export async function applyBranding(): Promise<void> {
  const title = state.settings?.appTitle?.trim() || 'Oltrane'
  document.title = title
  $('.app-title').textContent = title

  const brand = state.settings?.appBrand?.trim() ?? ''
  if (!brand) return showLetters('📋')
  if (brand.startsWith('data:image/')) return showImage(brand, '')
  // Only pictures are read, and a name without its folder is a text.
  const file = /[\\/]/.test(brand) ? await API.settingsReadImage(brand) : null
  if (file?.ok) showImage(file.value, brand)
  else showLetters(brand.slice(0, 2), 'text')
}

function showLetters(text: string, look = ''): void {
  const logo = $('.app-logo')
  logo.className = `app-logo ${look}`
  logo.textContent = text
  logo.title = ''
}

function showImage(address: string, tooltip: string): void {
  const logo = $('.app-logo')
  logo.className = 'app-logo'
  setMarkup(logo, html`<img src="${address}" alt="">`)
  logo.title = tooltip
}
