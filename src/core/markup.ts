/** An element that the markup is sure to have. */
export function part<T extends HTMLElement = HTMLElement>(selector: string, within: ParentNode = document) {
  const el = within.querySelector<T>(selector)
  if (!el) throw new Error(`no ${selector} in the markup`)
  return el
}

/** A fresh copy of an element that stands in a `<template>`: its first one, or the one named. */
export const copyOf = (template: string, selector = '*') =>
  part(selector, part<HTMLTemplateElement>(`#${template}`).content).cloneNode(true) as HTMLElement
