/** A nib of 17 × 23 pixels that writes at (8, 1). */
const NIB =
  "<svg xmlns='http://www.w3.org/2000/svg' width='17' height='23' viewBox='0 0 17 23'>" +
  "<g stroke='#fff' stroke-linejoin='round'><path d='M8.5 1 14 11.5 11.5 17h-6L3 11.5z'/><path d='M5 18.5h7V22H5z'/></g>" +
  "<path d='M8.5 3v7' stroke='#fff'/><circle cx='8.5' cy='11.5' r='1.5' fill='#fff'/></svg>"

export const PEN_CURSOR = `url("data:image/svg+xml,${encodeURIComponent(NIB)}") 8 1, crosshair`
