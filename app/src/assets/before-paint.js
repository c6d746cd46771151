// Runs before anything is drawn, so that neither the theme nor the sidebar's width changes before the user's eyes
const { dataset, style } = document.documentElement
dataset.theme = localStorage.getItem('vessarine_theme') ?? 'light'
style.setProperty('--sidebar-width', `${Number(localStorage.getItem('vessarine_sidebar_width_v1')) || 220}px`)
