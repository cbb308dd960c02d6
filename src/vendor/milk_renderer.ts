import butterchurn from 'butterchurn'

window.butterchurn = butterchurn
