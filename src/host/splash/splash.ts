globalThis.quorvelSplash?.onStatus(({ label }) => {
  if (label) document.getElementById('status')!.textContent = label
})

export {}
