/**
 * The element holds these children, in this order. What stands already isn't moved: it would lose its selection and its
 * scroll position.
 */
export function placeChildren(parent: Element, children: readonly Element[]): void {
  const wanted = new Set(children)
  for (const child of [...parent.children]) if (!wanted.has(child)) child.remove()
  children.forEach((child, index) => {
    const standing = parent.children[index]
    if (standing !== child) parent.insertBefore(child, standing ?? null)
  })
}
